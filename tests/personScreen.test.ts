/** The agent uses a program of the person's on their own screen, as far as they let it. */
import { spawn, spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ComputerUseState } from '#core/records/computerUse.ts'
import type { ItemRecord } from '#engine/records.ts'
import { expect, onTestFinished, test } from 'vitest'
import { virtualDisplay } from '../scripts/setup/display.mjs'
import type { Application } from './helpers/application.ts'
import { placeForTest, startForTest } from './helpers/forTest.ts'
import { until } from './helpers/processes.ts'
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
  const display = await virtualDisplay()
  onTestFinished(display.end)
  const onDisplay = { ...place.environment, DISPLAY: display.name }
  const titles = () => spawnSync('wmctrl', ['-l'], { env: { ...process.env, ...onDisplay } }).stdout.toString()

  const letter = join(place.root, 'letter.html')
  writeFileSync(
    letter,
    `<title>Letter</title><textarea autofocus style="position:fixed;inset:0"></textarea>
    <script>document.querySelector('textarea').oninput = ({ target }) => (document.title = 'Letter: ' + target.value)</script>`,
  )
  const own = ['--no-sandbox', '--no-first-run', '--disable-gpu', '--password-store=basic']
  const program = spawn(browser, [`--app=file://${letter}`, `--user-data-dir=${join(place.root, 'own')}`, ...own], {
    env: { ...process.env, ...onDisplay },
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
  const seen = await until('the Engine knows the way', async () => {
    const [look] = await play({ action: 'look' })
    return look?.status === 'completed' && look.detail
  })
  expect(seen).toContain('for which open would have to ask the person: Chromium')
})
