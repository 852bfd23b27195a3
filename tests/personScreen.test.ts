/** The agent uses a program of the person's on their own screen, as far as they let it. */
import { spawn, spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ComputerUseState } from '#core/records/computerUse.ts'
import type { ItemRecord } from '#engine/records.ts'
import type { Locator } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { virtualDisplay } from '../scripts/setup/display.mjs'
import type { Application } from './helpers/application.ts'
import { placeForTest, startForTest } from './helpers/forTest.ts'
import { isRunning, until } from './helpers/processes.ts'
import { windowOf } from './helpers/window.ts'
import { startModelService } from './modelService/service.ts'
import { nameInSettings } from './modelService/settings.ts'

const browser = process.env.RIDAVUZ_BROWSER ?? 'chromium'

type Host = { ridavuz: { computerUse: { get(): Promise<ComputerUseState>; control(what: string): Promise<unknown> } } }

const stateOf = ({ page }: Application) =>
  page.evaluate(() => (globalThis as unknown as Host).ridavuz.computerUse.get())

test('the person’s screen is used once they have allowed it, and theirs again when they want', {
  timeout: 240_000,
}, async () => {
  const place = placeForTest()
  const service = await startModelService({ models: ['seeing'] })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  const display = await virtualDisplay({ hands: true })
  onTestFinished(display.end)
  // `DISPLAY` comes last, so that the programs started with it show on the virtual display even
  // where the test itself runs on a real one.
  const env = { ...process.env, ...place.environment, DISPLAY: display.name }
  const titles = () => spawnSync('wmctrl', ['-l'], { env }).stdout.toString()

  /** A real click on a button would do that too. */
  async function press(button: Locator) {
    const page = button.page()
    await until('the application has the focus', async () => {
      // `wmctrl` finds a window by its title, so the page gets one that the other windows don't
      // have. Both steps are repeated until the page itself says that it has the focus.
      await page.evaluate(() => void (document.title = 'To be pressed'))
      spawnSync('wmctrl', ['-a', 'To be pressed'], { env })
      return page.evaluate(() => document.hasFocus())
    })
    await button.click()
  }

  const letter = join(place.root, 'letter.html')
  // The page copies what is typed into its title. That way `titles` can tell from outside what the
  // agent has written, without any connection to the program.
  writeFileSync(
    letter,
    `<title>Letter</title><textarea autofocus style="position:fixed;inset:0"></textarea>
    <script>document.querySelector('textarea').oninput = ({ target }) => (document.title = 'Letter: ' + target.value)</script>`,
  )
  const own = ['--no-sandbox', '--no-first-run', '--disable-gpu', '--password-store=basic', '--window-size=500,400']
  // With a data folder of its own, the browser runs as a separate process instead of handing the
  // page to one that is already open. So it can be ended by itself.
  const program = spawn(browser, [`--app=file://${letter}`, `--user-data-dir=${join(place.root, 'own')}`, ...own], {
    env,
    stdio: 'ignore',
  })
  onTestFinished(() => void program.kill())
  await until('the person’s program shows', () => titles().includes('Letter'))

  const first = await startForTest(place, { display: display.name })
  const engine = await first.engine()
  const thread = await engine.begin(place.folder)
  await engine.request('PATCH', `/v1/threads/${thread}`, { title: 'The letter' })

  /** Answers what came of the calls, once all are done. */
  async function play(...inputs: object[]): Promise<ItemRecord[]> {
    // `then` after each call puts the calls into separate answers: the next one is made only when
    // the result of the one before is there. The rows come back in the order of the calls, so
    // `at(-1)` is the last one.
    const calls = inputs.flatMap((input) => [`call computer ${JSON.stringify({ screen: 'person', ...input })}`, 'then'])
    const turn = await engine.say(thread, ['play', ...calls, 'say Done.'].join('\n'))
    await engine.events(thread, ({ event, turn_id }) => event === 'turn.completed' && turn_id === turn)
    const { items } = await engine.thread(thread)
    return items.filter((item) => item.turn_id === turn && item.kind === 'tool_call')
  }

  // A call that fails because it is off leads to turning it on.
  const [refused] = await play({ action: 'look' })
  expect(refused?.detail).toContain('app_setup_required')
  const { session } = windowOf(first.page)
  await session('The letter').click()
  await first.page.getByText('computer', { exact: false }).first().waitFor()
  await first.page.locator('[data-computer-use-enable]').click()
  const question = await first.dialog('message')
  await question.getByRole('button', { name: 'Enable Computer Use' }).click()
  await until('it is on', async () => (await stateOf(first)).running)
  // Each attempt is a whole turn with one look. `until` hands on the first value that counts as
  // true, here the text of the look that succeeded.
  const seen = await until('the Engine knows the way', async () => {
    const [look] = await play({ action: 'look' })
    return look?.status === 'completed' && look.detail
  })
  expect(seen).toContain('for which open would have to ask the person: Chromium')

  // Not awaited yet: the first call waits for the person's answer, which is given in the dialog
  // below. Awaiting it here would never get that far.
  const asking = play(
    { action: 'open', text: 'chromium', why: 'To answer your letter.' },
    ...[
      { action: 'type', text: 'Dear' },
      { action: 'type', text: ' Ada' },
    ],
  )
  const dialog = first.page.getByRole('dialog', { name: 'Let “The letter” use Chromium' })
  await dialog.getByText('To answer your letter.').waitFor()
  // The dialog is answered by keyboard alone. Tab is pressed until Allow has the focus, however
  // many other elements come before it.
  await until('Allow has the focus', async () => {
    await first.page.keyboard.press('Tab')
    return first.page.evaluate(() => document.activeElement?.textContent === 'Allow')
  })
  await first.page.keyboard.press('Enter')
  const bar = first.page.locator('[data-computer-use-bar]')
  await bar.waitFor()
  expect((await asking).map(({ status }) => status)).toEqual(['completed', 'completed', 'completed'])
  await until('it has written', () => titles().includes('Letter: Dear Ada'))
  await bar.waitFor({ state: 'detached' })

  // Their mouse pauses it, and its call waits for Resume.
  const typing = (times: number) => Array.from({ length: times }, () => ({ action: 'type', text: '!' }))
  const going = play(...typing(6))
  // The first mark shows that the calls are under way, so the mouse moves in the middle of them
  // and not before.
  await until('it goes on writing', () => titles().includes('Dear Ada!'))
  display.hands.move(700, 700)
  const resume = bar.getByRole('button', { name: 'Resume' })
  await resume.waitFor()
  await press(resume)
  const told = (await going).filter(({ detail }) => detail?.includes('The person was at their screen meanwhile'))
  // Only one of the six results may mention the person, though the calls after the pause go on in
  // the same turn. The six marks in the title then show that the call that waited was neither
  // dropped nor made twice.
  expect(told).toHaveLength(1)
  await until('nothing is lost', () => titles().includes('Dear Ada!!!!!!'))

  // The application itself is never pressed by the agent.
  const [pressed] = await play({ action: 'click', x: 900, y: 500 })
  expect(pressed).toMatchObject({ status: 'failed', detail: 'Ridavuz itself is for the person alone.' })

  // Forty calls leave enough time to reach the button while the agent is still typing. The last
  // result is the one that tells it why it can't go on.
  const stopped = play(...typing(40))
  await bar.waitFor()
  await press(bar.getByRole('button', { name: 'Stop' }))
  expect((await stopped).at(-1)?.detail).toContain('ended the use of their screen for this turn')
  await bar.waitFor({ state: 'detached' })

  // A killed host leaves its Engine at work, which finds the next one. The person is asked again.
  const browserPid = await first.browserPid()
  // The `open` at the end makes the second application ask again. The turn was begun under the
  // first one, and its last call has to be completed under the second.
  const goingOn = play(...typing(40), { action: 'open', text: 'chromium', why: 'To go on.' })
  await bar.waitFor()
  process.kill(first.pid, 'SIGKILL')
  await until('the browser has ended', () => !isRunning(browserPid))
  const second = await startForTest(place, { display: display.name })
  const again = second.page.getByRole('dialog', { name: 'Let “The letter” use Chromium' })
  await again.waitFor()
  await press(again.getByRole('button', { name: 'Allow' }))
  expect((await goingOn).at(-1)?.status).toBe('completed')
  // The same process id means that the second application took over the running Engine instead of
  // starting its own.
  expect((await second.engine()).pid).toBe(engine.pid)

  // With its Engine killed, nothing uses the screen any more.
  play(...typing(40)).catch(() => {})
  const newBar = second.page.locator('[data-computer-use-bar]')
  await newBar.waitFor()
  process.kill(engine.pid, 'SIGKILL')
  await newBar.waitFor({ state: 'detached' })
})
