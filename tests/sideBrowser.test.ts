/** The agent and the person in the browser beside the conversation, on a small site of its own. */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import type { ViewInput } from '#core/bridge/viewApi.ts'
import type { BrowserCommand } from '#core/records/browser.ts'
import type { TurnRecord } from '#engine/records.ts'
import { startApplication } from './helpers/application.ts'
import { placeForTest } from './helpers/forTest.ts'
import { keyboard } from './helpers/hands.ts'
import { until } from './helpers/processes.ts'
import { windowOf } from './helpers/window.ts'
import { startModelService } from './modelService/service.ts'
import { nameInSettings } from './modelService/settings.ts'
import { openProject } from './stories/steps.ts'

/**
 * Everything stands at a fixed place, because the tests press by coordinates. The Street field,
 * for example, begins 100 pixels from the left and 50 from the top, so a press at 150, 60 lands in
 * it. The title follows changes of the colour scheme, which lets a test read the scheme from
 * outside.
 */
const form = `<title>Order</title><script>
  matchMedia('(prefers-color-scheme: dark)').onchange = ({ matches }) => (document.title = matches ? 'Dark' : 'Order')
  </script><style>* { position: absolute; margin: 0 }</style>
  <form action="/done"><label style="top: 10px">Name <input name="name" style="left: 100px; width: 200px"></label>
  <label style="top: 50px">Street <input name="street" id="street" style="left: 100px; width: 200px"></label>
  <select name="size" style="top: 90px"><option>small<option>large</select>
  <button style="top: 130px">Order</button></form>
  <button style="top: 170px" onclick="alert('Careful'); this.textContent = 'Told'">Tell</button>
  <a style="top: 210px" href="/bill" download>Bill</a>
  <a style="top: 250px" href="/help" target="_blank">Help</a>`

/**
 * A site on a free local port that remembers each request, so tests can check what reached it and
 * with which cookie.
 */
async function startSite() {
  const asked: string[] = []
  // Read anew for each request, so `leadsTo` changes where `/away` points while the server runs.
  let away = '/'
  const server = createServer((request, response) => {
    const url = new URL(request.url!, 'http://site')
    // Path and cookie share one string; without a cookie it ends in a space.
    asked.push(`${request.url} ${request.headers.cookie ?? ''}`)
    response.setHeader('content-type', 'text/html')
    // Only the first page sets the cookie, and its age makes it outlive the browser session. A
    // later `/help` therefore shows whether it was kept.
    if (url.pathname === '/') response.setHeader('set-cookie', 'person=ada; Max-Age=99999')
    // Repeats the sent form in its own order: `?name=Ada&street=Elm+7&size=small` becomes
    // `name=Ada street=Elm 7 size=small`.
    const words = [...url.searchParams].map(([name, value]) => `${name}=${value}`).join(' ')
    const pages: Record<string, string> = {
      '/': form,
      '/done': `<title>Thanks</title><p>Thanks: ${words}</p>`,
      '/help': `<title>Help</title><p>You are ${request.headers.cookie ?? 'nobody'}</p>`,
      '/bill': 'A bill',
      '/blank': '<title>Blank</title><script src="/gone.js"></script><script>app()</script>',
      '/away': `<title>Away</title><script>location = '${away}'; document.title = 'Tried'</script>`,
    }
    // The script is missing, so `app` is never defined. `/blank` thus yields two errors for the
    // agent to read: a failed load and an exception.
    if (url.pathname === '/gone.js') response.statusCode = 404
    response.end(pages[url.pathname] ?? '')
  }).listen(0, '127.0.0.1')
  // The port is known only once the server listens, and the address below is read from it.
  await new Promise((done) => server.once('listening', done))
  onTestFinished(() => void server.close())
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    asked,
    leadsTo: (address: string) => void (away = address),
  }
}

/**
 * Everything but the application is started once. `start` may be called again on the same place,
 * which is how a test restarts the application with its files kept.
 */
async function startWorld() {
  const place = placeForTest()
  const service = await startModelService({ models: ['stand-in'] })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  const site = await startSite()
  const start = async () => {
    const application = await startApplication(place)
    const engine = await application.engine()
    return { application, engine, page: application.page }
  }
  return { place, service, site, start }
}

/**
 * Follows whatever `start` returns, so the two cannot drift apart.
 */
type Started = Awaited<ReturnType<Awaited<ReturnType<typeof startWorld>>['start']>>

/** Lets the agent do what a script says, and answers what its tools have said. */
async function play({ engine }: Started, thread: string, ...calls: string[]) {
  // One call `browser_read {}` becomes four lines: `play`, `call browser_read {}`, `then`, `say
  // Done.` Each further call adds its line and another `then`.
  const prompt = ['play', ...calls.flatMap((call) => [`call ${call}`, 'then']), 'say Done.'].join('\n')
  const body = { prompt, operation_key: `vl-${Math.random()}`, client: 'desktop' }
  const { turn } = await engine.request<{ turn: TurnRecord }>('POST', `/v1/threads/${thread}/turns`, body)
  // The turn's id is compared because the thread may have other turns, whose end must not count.
  await engine.events(thread, ({ event, turn_id }) => event === 'turn.completed' && turn_id === turn.id)
  const { items } = await engine.thread(thread)
  // One text for each tool call of this turn, in the order of the items, so callers can take
  // results by position. A call without detail gives an empty string, which keeps the positions.
  return items.filter((item) => item.turn_id === turn.id && item.kind === 'tool_call').map(({ detail }) => detail ?? '')
}

const command = (page: Page, given: BrowserCommand) =>
  page.evaluate((given) => (globalThis as unknown as PageGlobals).ridavuz.browser!.command(given, null), given)

/** The person's pane: its picture, and their hands in it. */
async function look(page: Page) {
  // These bounds are the measure for `press` below. If they change, its divisors must change with
  // them.
  await command(page, { op: 'bounds', x: 0, y: 0, width: 600, height: 500 })
  await command(page, { op: 'visible', visible: true })
  // The view and the counter are kept on the page's global object, since each `evaluate` runs on
  // its own and later ones need them.
  await page.evaluate(() => {
    const all = globalThis as unknown as PageGlobals & { seen: number; view: unknown }
    all.seen = 0
    all.view = all.ridavuzView!.open(({ kind }) => void (all.seen += Number(kind === 'picture')))
  })
  // Zero is falsy, so this waits for the first picture; before it there would be nothing the
  // person could press on.
  await until('a picture', () => page.evaluate(() => (globalThis as unknown as { seen: number }).seen))
  const send = (input: object) =>
    page.evaluate((input) => (globalThis as unknown as { view: { send(input: object): void } }).view.send(input), input)
  const held = { ctrlKey: false, shiftKey: false, altKey: false, metaKey: false }
  return {
    // Coordinates are pixels in the 600 by 500 pane and go out as fractions: 150, 60 is sent as
    // 0.25, 0.12. Down is awaited before up, so the two cannot change places.
    async press(x: number, y: number) {
      for (const type of ['down', 'up'] as const)
        await send({
          ...held,
          kind: 'pointer',
          type,
          x: x / 600,
          y: y / 500,
          button: 0,
          buttons: 1,
          clicks: 1,
        } satisfies ViewInput)
    },
    type: (text: string) => send({ kind: 'text', text }),
  }
}

test('the agent fills in a form while the person watches, and leaves what they have begun', async () => {
  const { place, site, start } = await startWorld()
  const world = await start()
  const { engine, page } = world
  const thread = await engine.begin(place.folder)
  await engine.request('PATCH', `/v1/threads/${thread}`, { permission_posture: 'full_access' })
  // The tools may come later than the thread. Each try is a whole turn, repeated while the first
  // result still says that there is no such tool.
  await until('the browser tools', async () => !(await play(world, thread, 'browser_read {}'))[0]?.includes('no tool'))

  // The errors of the page are expected in what `browser_read` returns, so the result of opening
  // is skipped.
  const [, blank] = await play(world, thread, `browser_open {"url":"${site.url}/blank"}`, 'browser_read {}')
  expect(blank).toContain(`404 (Not Found) (${site.url}/gone.js)`)
  expect(blank).toContain('app is not defined')

  const [opened, read, typed, taken] = await play(
    world,
    thread,
    `browser_open {"url":"${site.url}"}`,
    'browser_read {}',
    'browser_type {"label":"name","text":"Ada"}',
    'browser_screenshot {}',
  )
  expect(opened).toContain('"title":"Order"')
  expect(read).toContain('Street')
  expect(typed).toContain('"title":"Order"')
  expect(taken).toContain('"title":"Order"')

  const hands = await look(page)
  // Taken before the press, so the time measured below covers the person's input and the agent's
  // whole turn.
  const began = Date.now()
  await hands.press(150, 60)
  await hands.type('Elm 7')
  const [ordered, told] = await play(world, thread, 'browser_click {"text":"Order"}', 'browser_read {}')
  // The click must not come right after the typing: the agent holds back while the person's hands
  // have only just rested.
  expect(Date.now() - began).toBeGreaterThan(2_900)
  expect(ordered).toContain('"title":"Thanks"')
  // Both hands are in one form: the agent's name, the person's street, and the size that stands
  // first in the list.
  expect(told).toContain('name=Ada street=Elm 7 size=small')

  // What the person writes is neither replaced nor taken from under their hands: the next page has a tab of its own.
  await command(page, { op: 'navigate', input: site.url })
  await until('the form again', async () => (await command(page, { op: 'state' })).title === 'Order')
  // Kept to prove later that the person's tab is still the same one and still in front.
  const { tabId } = await command(page, { op: 'state' })
  await hands.press(150, 20)
  await hands.type('Grace')
  // A key every half second keeps the person busy for the whole turn, so the agent cannot simply
  // wait for a pause.
  const typing = setInterval(() => void hands.type('!'), 500)
  const [, helped] = await play(world, thread, `browser_open {"url":"${site.url}/help"}`, 'browser_read {}')
  clearInterval(typing)
  expect(helped).toContain('You are')
  const beside = await command(page, { op: 'state' })
  // The agent has read its page in a second tab, while the state still shows the person's form.
  expect(beside).toMatchObject({ tabId, title: 'Order', opened: [{ title: 'Order' }, { title: 'Help' }] })
  await hands.press(30, 140)
  // The exclamation marks follow the name, so the beginning `name=Grace` is enough to find the
  // order.
  await until('the order', () => site.asked.some((path) => path.includes('name=Grace')))
})

test('two windows on one folder: all that the agent does happens in one of them', async () => {
  const { place, site, start } = await startWorld()
  const world = await start()
  const { application, engine, page } = world
  const thread = await engine.begin(place.folder)
  await until('the browser tools', async () => !(await play(world, thread, 'browser_read {}'))[0]?.includes('no tool'))
  // This puts the agent's page into the first window, before the second one exists.
  await play(world, thread, `browser_open {"url":"${site.url}"}`)

  const other = windowOf(await application.openWindow(page))
  await openProject(keyboard, application, other)
  // The second window is now in front and shows a page without a form. If the agent's calls went
  // to the window in front, typing a name would find no field.
  await other.page.bringToFront()
  await command(other.page, { op: 'navigate', input: `${site.url}/help` })
  await until('the other page', async () => (await command(other.page, { op: 'state' })).title === 'Help')
  const [typed, ordered] = await play(
    world,
    thread,
    'browser_type {"label":"name","text":"Ada"}',
    'browser_click {"text":"Order"}',
  )
  expect(typed).toContain('"title":"Order"')
  expect(ordered).toContain('"title":"Thanks"')
  expect((await command(page, { op: 'state' })).title).toBe('Thanks')
  // The person's page in the other window must be untouched by the agent's order.
  expect((await command(other.page, { op: 'state' })).title).toBe('Help')
})

test('a page reaches neither the application’s pages, nor files, nor the Engine', async () => {
  const { site, start } = await startWorld()
  const { page, engine } = await start()
  // Sends the browser to a page that tries to move on to the address, and returns where the
  // browser ended.
  const goes = async (address: string) => {
    site.leadsTo(address)
    // The address is repeated in the query, so the URL that remains tells which attempt it belongs
    // to.
    await command(page, { op: 'navigate', input: `${site.url}/away?${address}` })
    return until(`the way to ${address}`, async () => {
      const { url, title, loading } = await command(page, { op: 'state' })
      // The way is over when the page has loaded and either its script ran past the move, leaving
      // `Tried`, or the browser has left `/away`.
      return !loading && (title === 'Tried' || !url?.includes('/away')) ? url : null
    })
  }
  for (const address of ['https://ridavuz.invalid/index.html', 'file:///etc/passwd']) {
    // Still on the page that tried: the move was refused.
    expect(await goes(address)).toBe(`${site.url}/away?${address}`)
  }
  const threads = new URL('/v1/threads', engine.endpoint).href
  await goes(threads)
  // `goes` may return as soon as the title reads `Tried`, with the move still under way, so the
  // arrival is awaited on its own.
  await until('the Engine', async () => (await command(page, { op: 'state' })).url === threads)
  // The address itself can be opened. What keeps the Engine closed is that a request without
  // credentials gets a 401.
  expect((await fetch(threads)).status).toBe(401)
})

test('what a page asks waits for its answer, and who signed in stays so after a restart', async () => {
  const { site, place, start } = await startWorld()
  const { application, page } = await start()
  await command(page, { op: 'navigate', input: site.url })
  const hands = await look(page)
  await until('the form', async () => (await command(page, { op: 'state' })).title === 'Order')
  // Dark comes first because the page listens for changes only and its title is `Order` from the
  // beginning; light alone would prove nothing.
  for (const [colorScheme, title] of [
    ['dark', 'Dark'],
    ['light', 'Order'],
  ] as const) {
    await page.emulateMedia({ colorScheme })
    await until(`${colorScheme} pages`, async () => (await command(page, { op: 'state' })).title === title)
  }
  // Lands on `Tell`, whose `alert` stops the page's script until somebody answers.
  await hands.press(20, 180)
  const question = await until('its question', async () => (await command(page, { op: 'state' })).question)
  expect(question.message).toBe('Careful')
  // The answer names the question by its id. It must come before the next press, as the page
  // stands still until then.
  await command(page, { op: 'answer', question: question.id, accept: true })

  await hands.press(10, 220)
  // Returned only once it is done, so the file read below is complete.
  const state = await until('the bill', async () => {
    const { download } = await command(page, { op: 'state' })
    return download?.state === 'done' ? download : null
  })
  expect(readFileSync(join(place.environment.HOME!, 'Downloads', state.name), 'utf8')).toBe('A bill')

  // The link asks for a new tab, and the state then describes that tab, which has come to the
  // front.
  await hands.press(10, 260)
  await until('another tab', async () => (await command(page, { op: 'state' })).title === 'Help')
  await application.quit()

  const again = await start()
  await command(again.page, { op: 'navigate', input: `${site.url}/help` })
  await until('the page', async () => (await command(again.page, { op: 'state' })).title === 'Help')
  // `/help` was also asked for before the restart, so only the last such request proves that the
  // cookie survived.
  expect(site.asked.findLast((path) => path.startsWith('/help'))).toContain('person=ada')
})
