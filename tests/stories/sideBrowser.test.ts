/** Person and agent beside each other in one browser: the same server, the same page, the same form. */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { commandOf, until } from '../helpers/processes.ts'
import { placeOf, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

/**
 * Everything is placed absolutely, so a test can hit a control by its `top` alone. A change of
 * these numbers has to be made in the calls of `press` too.
 */
const form = `<title>Order</title><style>* { position: absolute; margin: 0 }</style>
  <form action="/done"><input name="name" autofocus style="top: 10px; width: 200px">
  <select name="size" style="top: 50px; width: 200px"><option>small<option>large</select>
  <button style="top: 90px; width: 200px">Order</button></form>
  <button style="top: 130px; width: 200px" onclick="alert('Careful')">Tell</button>
  <a style="top: 170px; width: 200px" href="/bill" download>Bill</a>
  <a style="top: 210px; width: 200px" href="/help" target="_blank">Help</a>
  <button style="top: 250px; width: 200px" onclick="for (;;) alert('Again')">Ask</button>`

async function startSite() {
  // Keeps each path in the order it was asked for, query included, so a test can tell what a form
  // has sent.
  const asked: string[] = []
  const server = createServer(({ url = '' }, response) => {
    asked.push(url)
    response.setHeader('content-type', 'text/html')
    // Four letters after the slash become the title: `/help` gives "help", and `/done?name=Ada`
    // gives "done".
    response.end(url === '/' ? form : `<title>${url.slice(1, 5)}</title>`)
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system choose a free one, and the address can be read only once the server
  // listens.
  await new Promise((done) => server.once('listening', done))
  onTestFinished(() => void server.close())
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, asked }
}

function paneOf(page: Page) {
  const field = page.locator('[data-browser-field]')
  return {
    address: page.getByRole('textbox', { name: 'Address' }),
    field,
    async open() {
      await page.locator('[data-show-panel]').click()
      await page.locator('[data-pane-tab="browser"]').click()
    },
    async answer(question: string, button: string) {
      // Found by its text, so a question from another page is not answered by mistake.
      const asked = page.locator('[data-page-question]').filter({ hasText: question })
      await asked.getByRole('button', { name: button }).click()
    },
    // Takes the `top` of a control in the form and aims 8 pixels below it: `press(90)` clicks at
    // 50, 98, inside the Order button. The site's controls cannot be reached by locators here,
    // only by position.
    press: (y: number) => field.click({ position: { x: 50, y: y + 8 } }),
    // Waits for the chosen tab to have this title. A tab in the background does not count.
    shows: (title: string) => page.locator('[data-browser-tab][aria-pressed="true"]', { hasText: title }).waitFor(),
    tabs: () => page.locator('[data-browser-tab]').allInnerTexts(),
  }
}

test('a server that the agent has started has its page one click away', async () => {
  const place = placeForTest()
  const service = await startModelService({ models: ['stand-in'] })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  // The heading fills the whole height with one colour, so one pixel is enough to recognise the
  // page.
  const page = "<title>Mine</title><h1 style='margin:0;background:#0f5c4a;height:100vh'>"
  // The port is left to the system, so neither the prompt nor the test knows it beforehand.
  // `JSON.stringify` makes the page a string literal that may hold its single quotes.
  const server = `require('http').createServer((_, answer) => answer.end(${JSON.stringify(page)})).listen(0, '127.0.0.1')`
  writeFileSync(join(place.folder, 'server.js'), server)
  const application = await startForTest(place)
  const window = windowOf(application.page)
  await placeOf(application.page, { left: 0, top: 0, width: 1400, height: 900 })
  await window.trust()
  const engine = await application.engine()
  const thread = await engine.begin(place.folder)
  await engine.request('PATCH', `/v1/threads/${thread}`, { permission_posture: 'full_access' })
  // The server does not end by itself, so the command runs in the background and the turn can go
  // on to its last line.
  const prompt = 'play\ncall exec_shell {"command":"node server.js","background":true}\nthen\nsay It runs.'
  await engine.request('POST', `/v1/threads/${thread}/turns`, { prompt, operation_key: 'vl-1', client: 'desktop' })
  await window.reload()
  await window.open('play')
  const pane = paneOf(application.page)
  await pane.open()
  // The one click: no address is typed anywhere in this test.
  await application.page.locator('[data-pane="browser"] [data-port]').click()
  await pane.shows('Mine')
  // The picture has the page's colour.
  await until('its picture', () =>
    pane.field.evaluate((field) => {
      const canvas = field.parentElement!.querySelector('canvas')!
      // A canvas without width has no pixel to read. The result is then false, and `until` looks
      // again.
      const colour = canvas.width > 0 && canvas.getContext('2d')!.getImageData(20, 20, 1, 1).data
      // `#0f5c4a` begins with 0x0f and 0x5c, which are 15 and 92.
      return colour && colour[0] === 15 && colour[1] === 92
    }),
  )
})

test('a person fills in a form, answers a page, downloads, and follows it into another tab', async () => {
  const site = await startSite()
  const application = await startForTest(placeForTest())
  const { page } = application
  await placeOf(page, { left: 0, top: 0, width: 1400, height: 900 })
  await windowOf(page).trust()
  await windowOf(page).talk('list')
  const pane = paneOf(page)
  await pane.open()
  // An empty tab waits for an address, and then the keys are the page's.
  await until('the address has the focus', () => pane.address.evaluate((field) => field === document.activeElement))
  await page.keyboard.type(site.url)
  await page.keyboard.press('Enter')
  await pane.shows('Order')
  // The next steps type without naming an element, so the keys must belong to the page by now.
  await until('the page has the focus', () => pane.field.evaluate((field) => field === document.activeElement))
  await pane.press(10)
  // The space and the question mark both have to be encoded in a query, which shows below as
  // `Ada+c%3F`.
  await page.keyboard.type('Ada c?')
  await pane.press(50)
  // The list starts at "small", so one step down and Enter choose "large".
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')

  await pane.press(130)
  // An alert holds its page until it is answered, so the download can only be tried after this.
  await pane.answer('Careful', 'OK')
  await pane.press(170)
  await page.getByText('Downloaded bill').first().waitFor()
  await pane.press(210)
  await pane.shows('help')
  // The link with `target="_blank"` has made a second tab. The download has left none behind.
  expect(await pane.tabs()).toEqual(['Order', 'help'])
  // The form is still filled in when its tab comes back, or the order below would lack the name
  // and the size.
  await page.locator('[data-browser-tab]').first().click()
  await pane.shows('Order')
  await pane.press(90)
  await until('the order', () => site.asked.includes('/done?name=Ada+c%3F&size=large'))
})

test('a page that asks for ever holds up nothing but itself', async () => {
  const site = await startSite()
  const application = await startForTest(placeForTest())
  const { page } = application
  await placeOf(page, { left: 0, top: 0, width: 1400, height: 900 })
  const window = windowOf(page)
  await window.trust()
  const pane = paneOf(page)
  await pane.open()
  await pane.address.fill(site.url)
  await pane.address.press('Enter')
  await pane.shows('Order')
  // This button runs an endless loop of alerts, so its page never gets back to other work by
  // itself.
  await pane.press(250)
  await pane.answer('Again', 'OK')
  // While the page still asks, a conversation and the settings have to work as usual.
  await window.talk('list')
  await page.keyboard.press('Control+,')
  const settings = page.getByRole('textbox', { name: 'Find a setting' })
  await settings.waitFor()
  await page.keyboard.press('Escape')
  await settings.waitFor({ state: 'detached' })
  await pane.answer('Again', 'No more questions')
  // It is itself again, a moment later.
  await until('the order', async () => {
    // A click may come too early and be lost, so each attempt clicks anew. More than one order
    // does no harm, as a single `/done` is enough.
    await pane.press(90)
    return site.asked.some((path) => path.startsWith('/done'))
  })
  await pane.shows('done')

  // The main window may have a Back of its own, and the pane's is the last.
  await page.getByRole('button', { name: 'Back', exact: true }).last().click()
  await pane.shows('Order')
  await pane.press(250)
  await page.locator('[data-page-question]').waitFor()
  // Closed while a question is open: the tab must go without an answer, and take the question with
  // it.
  await page.getByRole('button', { name: 'Close tab · Order' }).click()
  await page.locator('[data-page-question]').waitFor({ state: 'detached' })
  // With its only page the browser ends.
  const browsers = () => application.place.processes().filter((pid) => commandOf(pid).includes('Partitions'))
  await until('its page has ended', () => browsers().length === 0)
})
