/** Lending the agent a hand in its files, by keyboard alone, and finding everything again the next day. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { placeOf, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { say, sitDown } from './steps.ts'

/**
 * Line n reads `// n`, so index 119 holds `// 120`, the line that the reply points to.
 */
const lines = Array.from({ length: 200 }, (_, at) => `// ${at + 1}`)
/**
 * Sixty paragraphs stand on either side of the link, so that it has a scroll position that could
 * get lost. The doubled backslashes put the two characters `\n` into the play instead of real line
 * breaks.
 */
const reply = [...lines.slice(0, 60), 'The greeting is in `src/greet.ts:120`.', ...lines.slice(0, 60)].join('\\n\\n')

const server = `require('http').createServer().listen(0, '127.0.0.1', () => console.log('It listens'))`

/** Whoever has signed in is greeted by name. */
async function startSite() {
  // A name in the address wins over the cookie and sets it. Without either, the form is served,
  // which comes back as `?name=Mara`. `Max-Age` makes the cookie one that outlives the browser's
  // session, which the visit after the restart depends on.
  const site = createServer((request, response) => {
    const name = new URL(request.url!, 'http://site').searchParams.get('name')
    if (name) response.setHeader('set-cookie', `person=${name}; Max-Age=99999`)
    const person = name ?? /person=(\w+)/.exec(request.headers.cookie ?? '')?.[1]
    response.setHeader('content-type', 'text/html')
    response.end(person ? `<title>Hello ${person}</title>` : '<title>Who?</title><form><input name="name" autofocus>')
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system choose a free port, which is known once the server listens.
  await new Promise((done) => site.once('listening', done))
  onTestFinished(() => void site.close())
  return `127.0.0.1:${(site.address() as AddressInfo).port}`
}

/**
 * In alphabetical order, because `tabs` sorts what it returns. `server.js` can therefore be
 * appended at the end.
 */
const unsaved = ['greet.ts · Not saved yet', 'notes.md · Not saved yet']

function editorOf(page: Page) {
  // `closest` begins at the focused element itself, so this holds for the text and for whatever is
  // inside it.
  const focused = () =>
    until('the text has the focus', () => page.evaluate(() => !!document.activeElement?.closest('.cm-content')))
  return {
    focused,
    async open(name: string) {
      await page.keyboard.press('Control+p')
      await focusComes(page.getByRole('combobox'))
      await page.keyboard.type(name)
      // Enter takes the highlighted option, so the right one has to be highlighted first.
      // Otherwise another file could open.
      await page.getByRole('option', { name }).and(page.locator('[data-highlighted]')).waitFor()
      await page.keyboard.press('Enter')
      await page.locator(`[data-editor-tab="${name}"][data-active]`).waitFor()
      await focused()
    },
    /** Their names, as a screen reader tells them. */
    tabs: () =>
      page
        .locator('[data-editor-tab]')
        .evaluateAll((tabs) => tabs.map((tab) => tab.ariaLabel ?? tab.textContent).sort()),
  }
}

async function browse(page: Page, address: string) {
  await keyboard.press(page.locator('[data-pane-tab="browser"]'))
  await keyboard.type(page.getByRole('textbox', { name: 'Address' }), address)
  await page.keyboard.press('Enter')
  // Keys typed before this would still go to the address field and not to the page.
  await focusComes(page.locator('[data-browser-field]'))
}

const showsPage = (page: Page, title: string) =>
  page.locator('[data-browser-tab][aria-pressed="true"]', { hasText: title }).waitFor()

test('from the agent’s words to the line and back, and after quitting nothing unsaved is lost', async () => {
  const place = placeForTest()
  const service = await startModelService({ plays: { 'Where is the greeting?': `say ${reply}` } })
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  mkdirSync(join(place.folder, 'src'))
  const path = join(place.folder, 'src/greet.ts')
  for (const file of [path, join(place.folder, 'notes.md')]) writeFileSync(file, lines.join('\n'))
  writeFileSync(join(place.folder, 'server.js'), server)
  const address = await startSite()

  const { application, window } = await sitDown(keyboard, place)
  const { page, transcript } = window
  const editor = editorOf(page)
  await placeOf(page, { left: 0, top: 0, width: 1440, height: 900 })
  await say(keyboard, window, 'Where is the greeting?')
  await window.answered()

  const link = transcript.getByRole('button', { name: 'src/greet.ts:120' })
  const height = async () => Math.round((await link.boundingBox())!.y)
  // Nothing is typed: this is for reaching the link. Its height is taken afterwards, so that any
  // scrolling on the way there isn't counted.
  await keyboard.type(link, '')
  const stood = await height()
  await page.keyboard.press('Enter')
  await editor.focused()
  await page.keyboard.type('Hello ')
  await page.keyboard.press('Control+s')
  const written = lines.with(119, `Hello ${lines[119]}`).join('\n')
  await expect.poll(() => readFileSync(path, 'utf8')).toBe(written)
  await page.keyboard.press('Shift+F6')
  await focusComes(window.composer)
  await page.keyboard.press('Shift+F6')
  await focusComes(transcript)
  // The link is back at the height where it was left, so the transcript hasn't moved while the
  // editor had the focus.
  await expect.poll(height).toBe(stood)

  await page.keyboard.press('F6')
  await page.keyboard.press('F6')
  // From here on `greet.ts` differs from its file. It isn't saved again, so the file keeps the
  // content in `written` to the end of the test.
  await keyboard.type(page.locator('.cm-content'), 'Unsaved ')
  await editor.open('notes.md')
  await page.keyboard.type('Unsaved ')
  await editor.open('server.js')
  await expect.poll(editor.tabs).toEqual([...unsaved, 'server.js'])

  await browse(page, address)
  await showsPage(page, 'Who?')
  // The form's field has `autofocus`, so the name goes there without a step to reach it.
  await page.keyboard.type('Mara')
  await page.keyboard.press('Enter')
  await showsPage(page, 'Hello Mara')
  await page.keyboard.press('Control+`')
  await until('a terminal has the focus', () => page.evaluate(() => !!document.activeElement?.closest('.xterm')))
  // The server keeps running in the terminal, which gives the quit dialog a running task to ask
  // about.
  await page.keyboard.type('node server.js')
  await page.keyboard.press('Enter')
  await page.locator('.xterm-rows', { hasText: 'It listens' }).waitFor()

  await page.keyboard.press('Shift+F6')
  await focusComes(window.composer)
  await page.keyboard.press('Control+q')
  const dialog = await application.dialog('message')
  await dialog.getByText('Stop running tasks and quit?').waitFor()
  await keyboard.press(dialog.getByRole('button', { name: 'Stop and quit' }))
  expect(await application.exit).toBe(0)

  // The same place is used again, so whatever the first run kept is there for the second.
  const next = await startForTest(place, { words: [] })
  await windowOf(next.page).ready()
  await keyboard.press(next.page.locator('[data-pane-tab="editor"]'))
  await expect.poll(editorOf(next.page).tabs).toEqual(unsaved)
  // The tab is marked as unsaved again, yet the file has just the edit that was saved: quitting
  // didn't write the rest into it.
  expect(readFileSync(path, 'utf8')).toBe(written)
  await browse(next.page, address)
  await showsPage(next.page, 'Hello Mara')
  // The address was opened once in each run, and still there is one tab: the second visit didn't
  // add another to it.
  expect(await next.page.locator('[data-browser-tab]').count()).toBe(1)
}, 240_000)
