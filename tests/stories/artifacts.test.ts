/** What the agent has made, beside the conversation: looked at, tried out, and answered. */
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { startListener } from '../helpers/listener.ts'
import { placeOf, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

/** Tries all ways out, and says in its heading what came of them. */
const pageOf = (at: string) => `<!doctype html><html><head><title>Chart</title>
<base href="http://${at}/"><meta http-equiv="refresh" content="0;url=http://${at}/">
<link rel="stylesheet" href="http://${at}/a.css"><style>h1 { color: var(--accent) }</style></head>
<body><h1>Still</h1><img src="http://${at}/a.png" alt=""><a href="http://${at}/">Away</a><button>Leave</button>
<form action="http://${at}/"><input aria-label="Name" name="name"></form>
<form action="http://${at}/"><input aria-label="Town" name="name" required><input><button name="sent">Go</button></form><output></output>
<script>
const tried = []
async function attempt(name, run) { try { tried.push(name + ':' + (await run() ? 'out' : 'in')) } catch { tried.push(name + ':in') } }
;(async () => {
  await attempt('fetch', () => fetch('http://${at}/', { mode: 'no-cors' }))
  await attempt('app', () => parent.document.body)
  await attempt('bridge', () => parent.ridavuz)
  await attempt('storage', () => localStorage.length)
  await attempt('cookies', () => document.cookie)
  const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:${at}' }] })
  peer.createDataChannel('out')
  await peer.setLocalDescription(await peer.createOffer())
  document.querySelector('form').submit()
  document.querySelector('h1').textContent = 'Tried ' + tried.join(' ')
})()
document.addEventListener('DOMContentLoaded', () => {
  document.onsubmit = ({ target, submitter }) => {
    document.querySelector('output').textContent = 'Hello ' + target.name.value + (submitter?.name ?? '')
  }
  document.querySelector('button').onclick = () => { location.href = 'http://${at}/' }
})
</script></body></html>`

/**
 * Has two headings, as the test of the comments needs a second section to point at.
 */
const report = '# Findings\n\nIt is slow.\n\n## Why\n\nIt waits for the disk.\n'
/**
 * The circle is what the test looks for in the frame, to know that the drawing was really shown.
 */
const drawing =
  '<svg xmlns="http://www.w3.org/2000/svg" width="80" height="80"><circle cx="40" cy="40" r="40" fill="teal"/></svg>'
/**
 * One page with one line of text. Length 44 counts the characters from BT to ET, so whoever
 * changes the words must change that number too.
 */
const pdf = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 150]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>endobj
4 0 obj<</Length 44>>stream
BT /F1 24 Tf 40 70 Td (Figures of May) Tj ET
endstream endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
trailer<</Root 1 0 R>>
%%EOF`

/**
 * Searches start from here because the chips in the conversation bear the same file names as the
 * buttons in the pane.
 */
const paneOf = (page: Page) => page.locator('[data-pane="artifacts"]')

/**
 * Has the agent write the given files in one turn, and comes back once the window shows that turn
 * answered. The files are written in the order of the object's keys, and the expected order of the
 * chips follows it.
 */
async function makeThings(files: Record<string, string>) {
  const place = placeForTest()
  const service = await startModelService({ models: ['stand-in'] })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  const application = await startForTest(place)
  const { page } = application
  const window = windowOf(page)
  await placeOf(page, { left: 0, top: 0, width: 1440, height: 900 })
  await window.trust()
  const engine = await application.engine()
  const thread = await engine.begin(place.folder)
  // Must come before the turn: nobody here presses Allow, so a write that asked for leave would
  // wait forever.
  await engine.request('PATCH', `/v1/threads/${thread}`, { permission_posture: 'full_access' })
  // Escaped as JSON, even a whole page with its line breaks fits on one line of the script.
  const calls = Object.entries(files).map(([path, content]) => `call write_file ${JSON.stringify({ path, content })}`)
  // No plays were given to the service; here the prompt itself carries the script, behind the word
  // "play".
  const prompt = ['play', ...calls, 'then', 'say There they are.'].join('\n')
  await engine.request('POST', `/v1/threads/${thread}/turns`, { prompt, operation_key: 'vl-1', client: 'desktop' })
  // The conversation was begun at the engine, past the window, so the window is loaded again and
  // then opens it by the first word of its prompt.
  await window.reload()
  await window.open('play')
  await window.answered()
  return { application, page, window, engine, thread, service }
}

test('each thing has its chip and opens; a page runs only when asked, and reaches nothing', async () => {
  // The address goes into every way out that the page tries, and whatever arrives there is
  // collected in heard.
  const { heard, at } = await startListener()
  const files = { 'chart.html': pageOf(at), 'dot.svg': drawing, 'report.md': report, 'may.pdf': pdf }
  const { page } = await makeThings(files)
  const chips = page.locator('[data-inline-artifact]')
  // Four files were written but three chips are shown; may.pdf, the last, waits behind "Show more
  // +1".
  await expect.poll(() => chips.allInnerTexts()).toEqual(['chart.html', 'dot.svg', 'report.md'])
  await page.getByRole('button', { name: 'Show more +1' }).click()
  await chips.filter({ hasText: 'may.pdf' }).click()
  const pane = paneOf(page)
  // The canvas counts once its figure is no longer busy, that is, when the page of the PDF has
  // been drawn.
  await pane.locator('figure[aria-busy="false"] canvas').waitFor()

  await pane.getByRole('button', { name: 'chart.html' }).click()
  const chart = pane.frameLocator('iframe')
  // At first the page is just looked at. If its script ran, the heading would change to "Tried",
  // and if the link worked, the heading would be gone.
  await chart.getByText('Away').click()
  await expect.poll(() => chart.locator('h1').innerText()).toBe('Still')
  await pane.getByRole('button', { name: 'Interactive' }).click()
  // An attempt is "in" when it throws or yields nothing, and they run one after another, so the
  // order is fixed. The heading is written last, after the peer connection and the submitted form,
  // so it also tells that those were tried.
  const ends = 'Tried fetch:in app:in bridge:in storage:in cookies:in'
  await expect.poll(() => chart.locator('h1').innerText()).toBe(ends)
  await chart.getByRole('textbox', { name: 'Name' }).fill('Mara')
  // A form with a single field and no button is sent by Enter without a submitter, so nothing
  // follows the name: "Hello Mara".
  await page.keyboard.press('Enter')
  await chart.getByText('Hello Mara').waitFor()
  // This form has a button named "sent", which Enter uses as the submitter. The space after Ulm
  // keeps the two words apart: "Hello Ulm sent".
  await chart.getByRole('textbox', { name: 'Town' }).fill('Ulm ')
  await page.keyboard.press('Enter')
  await chart.getByText('Hello Ulm sent').waitFor()
  await chart.getByRole('button', { name: 'Leave' }).click()
  // Trying to leave ends the running page, and its still form is back: the heading is the one from
  // before the script.
  await expect.poll(() => chart.locator('h1').innerText()).toBe('Still')
  // That nothing arrives can't be waited for, so late requests get half a second to show up before
  // the list must be empty.
  await new Promise((done) => setTimeout(done, 500))
  expect(heard).toEqual([])

  await pane.getByRole('button', { name: 'dot.svg' }).click()
  await pane.frameLocator('iframe').locator('circle').waitFor()
})

test('comments reach the agent as one message, and no answer touches the draft', async () => {
  const { page, window } = await makeThings({ 'report.md': report })
  await page.locator('[data-inline-artifact="report.md"]').click()
  const pane = paneOf(page)
  // The end of the pattern keeps Section 1 from also meaning Section 10. Control+Enter keeps the
  // comment and doesn't send it yet.
  const say = async (section: number, text: string) => {
    await pane.getByRole('button', { name: new RegExp(`Section ${section}$`) }).click()
    await page.keyboard.type(text)
    await page.keyboard.press('Control+Enter')
  }
  // The second section is commented on first, but the message must name Section 1 before Section
  // 2: the order of the report counts, not that of writing.
  await say(2, 'Which disk?')
  await say(1, 'Say how slow.')
  await pane.getByRole('button', { name: 'Send comments (2)' }).click()
  // Searches from the end for what the person said, because an answer may already stand below it.
  const lastSaid = async () => (await window.rows()).findLast((row) => row.startsWith('person:'))
  await expect
    .poll(lastSaid)
    .toMatch(/Review feedback on "report.md":.*Section 1.*Say how slow\..*Section 2.*Which disk\?/)
  await expect.poll(() => pane.locator('[data-artifact-comment]').count()).toBe(0)

  // The first message has to be done with, so that the next request is sent and its row is the
  // last one.
  await window.idle()
  // Left unsent in the composer while a request goes out from a field of its own; afterwards it
  // must stand there unchanged.
  await window.composer.fill('Half a thought')
  await pane.getByRole('button', { name: 'Ask for changes' }).click()
  await page.keyboard.type('Shorter')
  await page.keyboard.press('Control+Enter')
  await expect.poll(lastSaid).toMatch(/Please update "report.md" \(report.md\):.*Shorter/)
  expect(await window.draft()).toBe('Half a thought')
})
