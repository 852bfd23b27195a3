/** The agent uses a program on a screen of its own, and the person watches. */
import { appendFileSync, existsSync, readdirSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import type { ItemRecord, TurnRecord } from '#engine/records.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

/**
 * Only the last part of the path is kept, so `/opt/some/chrome` becomes `chrome`: it is the
 * command that the agent is told to run later on.
 */
const browser = basename(process.env.RIDAVUZ_BROWSER ?? 'chromium')

const form = `<title>Order</title><body style="background: rgb(10, 200, 30)"><label>Name <input autofocus></label>
  <button onclick="document.body.append('Thanks, ' + document.querySelector('input').value)">Send</button>`

/** The colour of the program's window, as a window of ours shows the screen. */
const colour = (page: Page) =>
  page.evaluate(() => {
    // One pixel is read, far below the form's single row, so that it shows nothing but the
    // background of the body: `10,200,30,255` is its colour with full opacity. Without a canvas
    // the result is null, which the end of the test waits for.
    const canvas = document.querySelector<HTMLCanvasElement>('[data-browser-display] canvas')
    return canvas && [...canvas.getContext('2d')!.getImageData(640, 600, 1, 1).data].join()
  })

/**
 * The hyphen after the pid keeps process 12 from being given the screens of process 123. Where
 * there is no such folder, the list is empty.
 */
const screensOf = (pid: number) =>
  existsSync('/dev/shm') ? readdirSync('/dev/shm').filter((name) => name.startsWith(`ridavuz-screen-${pid}-`)) : []

test('two windows watch the agent fill in a form, and a killed Engine leaves nothing of it', {
  timeout: 240_000,
}, async () => {
  const place = placeForTest()
  const [blind, seeing] = await Promise.all([
    startModelService({ models: ['blind'], plain: true }),
    startModelService({ models: ['seeing'] }),
  ])
  for (const { end } of [blind, seeing]) onTestFinished(end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, blind, ['chat'])
  // The table's name, `messages`, is the id by which the thread is moved to this provider further
  // down. It has to be in the settings before the application starts.
  const other = `\n[providers.messages]\naddress = "${seeing.address('messages')}"\nformat = "messages"\nneeds_key = false\n`
  appendFileSync(join(place.environment.RIDAVUZ_HOME!, 'config.toml'), other)
  writeFileSync(join(place.folder, 'form.html'), form)
  const application = await startForTest(place)
  const engine = await application.engine()
  const { page } = application
  const thread = await engine.begin(place.folder)
  // `play` waits until its turn has completed, and nobody here would answer a question about
  // permission. The title is what both windows look for in their lists.
  await engine.request('PATCH', `/v1/threads/${thread}`, { permission_posture: 'full_access', title: 'The order' })

  // Writes a script for the model: each input becomes a `call computer` line and a `then`, and
  // `say Done.` closes it. With n inputs the model is thus asked n + 1 times. What comes back are
  // the tool calls of this turn alone, in order, so that the first belongs to the first input.
  async function play(...inputs: object[]): Promise<ItemRecord[]> {
    const calls = inputs.flatMap((input) => [`call computer ${JSON.stringify(input)}`, 'then'])
    const { turn } = await engine.request<{ turn: TurnRecord }>('POST', `/v1/threads/${thread}/turns`, {
      ...{
        prompt: ['play', ...calls, 'say Done.'].join('\n'),
        operation_key: `vl-${Math.random()}`,
        client: 'desktop',
      },
    })
    // The turn's id is compared too, since several turns run in the same thread and the end of
    // another one must not count.
    await engine.events(thread, ({ event, turn_id }) => event === 'turn.completed' && turn_id === turn.id)
    const { items } = await engine.thread(thread)
    return items.filter((item) => item.turn_id === turn.id && item.kind === 'tool_call')
  }

  // This model sees no pictures. Words are enough, and what it can't see stops nothing.
  const [opened] = await play({ action: 'open', text: `${browser} --app=file://${place.folder}/form.html` })
  expect(opened?.status).toBe('completed')
  const second = await application.openWindow(page)
  await second
    .getByRole('button', { name: /^project/ })
    .first()
    .click()
  for (const window of [page, second]) {
    const { session, button } = windowOf(window)
    await session('The order').click()
    await button('Show side panel').click()
    await button('Browser').click()
    await until('the screen shows', async () => (await colour(window)) === '10,200,30,255')
  }

  // The input has `autofocus`, so the name goes into it without a click. Tab then moves on to the
  // button, and Enter presses it.
  await play({ action: 'type', text: 'Ada' }, { action: 'keys', text: 'Tab Enter' })
  await until('the form was sent', async () => {
    // Every attempt is a whole turn. Only the first look, the one in words, is searched for the
    // answer. The second asks for a picture so that the last thing this model hears is what it
    // gets in place of one, which is checked right after.
    const [seen] = await play({ action: 'look' }, { action: 'look', picture: true })
    return seen?.detail?.includes('Thanks, Ada')
  })
  expect(blind.asked().at(-1)!.heard!.said.at(-1)!.text).toContain('[A picture that you can’t see]')

  // What the person marks in the picture goes into their message.
  const { button, composer } = windowOf(page)
  await composer.focus()
  await button('Mark up the page').click()
  const dialog = page.getByRole('dialog', { name: 'Mark up the page' })
  await dialog.getByRole('button', { name: 'Add picture to your message' }).click()
  await page.getByRole('button', { name: /^Remove .*image/i }).waitFor()

  // One that does is shown many, and never too many at once; what its provider has cached mostly holds.
  await engine.request('PATCH', `/v1/threads/${thread}`, { model: 'seeing', model_provider_id: 'messages' })
  // Sixty looks make sixty-one requests: one for each call, and a last one that is answered with
  // the closing words.
  await play(...Array.from({ length: 60 }, () => ({ action: 'look', picture: true })))
  const looks = seeing.asked()
  expect(looks).toHaveLength(61)
  // A request carries the whole conversation, so the images of all its messages are added up: that
  // is how many the model is shown at once.
  const pictures = looks.map(({ heard }) => heard!.said.reduce((sum, { images }) => sum + images, 0))
  expect(Math.max(...pictures)).toBeLessThanOrEqual(20)
  // A request should find in the cache at least all that the one before it sent. If that one had
  // 5000 tokens, 5000 cached is fine and 4000 counts as lost. The first request is compared with 0
  // and can't count.
  const isLost = ({ usage }: (typeof looks)[number], at: number) => usage.cached < (looks[at - 1]?.usage.input ?? 0)
  expect(looks.filter(isLost).length).toBeLessThanOrEqual(4)

  expect(screensOf(engine.pid)).toHaveLength(1)
  // SIGKILL gives the Engine no chance to tidy up, so the screen has to go without its help. That
  // there was exactly one before gives the later zero its meaning.
  process.kill(engine.pid, 'SIGKILL')
  await until('the screen has gone with its Engine', () => screensOf(engine.pid).length === 0)
  await until('the windows have put it away', async () => (await colour(page)) === null)
})
