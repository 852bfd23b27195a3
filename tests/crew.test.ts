/** Real Engines on two folders, with the person's Vuzez and its specialists. */
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Soul, VuzezProfile } from '#core/engine/ossels.ts'
import type { EngineEvent } from '#engine/records.ts'
import { type Engine, startEngine } from './helpers/engine.ts'
import { placeForTest } from './helpers/forTest.ts'
import { startModelService } from './modelService/service.ts'
import { nameInSettings } from './modelService/settings.ts'

/**
 * Both Engines are started on the same place and so share its settings, while their working
 * folders differ. The service offers two models, so that a test can tell by the model's name who
 * asked.
 */
async function createWorld() {
  const place = placeForTest()
  const service = await startModelService({ models: ['usual', 'small'] })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  const other = join(place.root, 'other')
  mkdirSync(other)
  /** What the model was told before all else, for each of its answers. */
  const asked = () => service.asked().map(({ body, heard }) => ({ model: heard!.model, told: JSON.stringify(body) }))
  return { place, other, asked, start: (folder: string) => startEngine(place, folder) }
}

const isEvent = (name: string) => (event: EngineEvent) => event.event === name

/**
 * Returns once the turn has completed, so it doesn't suit a turn that stops for an approval: it
 * would wait for an end that doesn't come.
 */
async function say(engine: Engine, thread: string, prompt: string) {
  const turn = await engine.say(thread, prompt)
  await engine.events(thread, (event) => event.event === 'turn.completed' && event.turn_id === turn)
}

/** As pages write it: to the revision that they have read. */
async function writeSoul(engine: Engine, text: string) {
  const { revision } = await engine.request<Soul>('GET', '/v1/vuzez/soul')
  // If-Match carries an entity tag, which HTTP writes in double quotes: a revision of 7 goes out
  // as "7" with its quotes. The revision is read just before, so the write is refused if somebody
  // else wrote in between.
  const headers = { authorization: `Bearer ${engine.token}`, 'if-match': `"${revision}"` }
  const url = new URL('/v1/vuzez/soul', engine.endpoint)
  expect((await fetch(url, { method: 'PUT', headers, body: JSON.stringify({ text }) })).status).toBe(200)
}

test('a specialist works with its own words, model and rights, where all else may do everything', async () => {
  const { place, other, asked, start } = await createWorld()
  const [here, there] = await Promise.all([start(place.folder), start(other)])
  // Rights, name, soul and specialist are all set through `here`, and all the work is done through
  // `there`, so the test also shows that they reach an Engine that was already running.
  for (const [key, value] of [
    ['permission_posture', 'full-access'],
    ['vuzez_name', 'Kelp'],
  ])
    await here.request('POST', '/v1/config', { key, value, persist: true })
  await writeSoul(here, 'Be kind.')
  await here.request<VuzezProfile>('POST', '/v1/ossels', {
    ...{ id: 'steward', name: 'Steward', purpose: '', color: 'violet', soul: 'Keep it short.' },
    ...{ model: 'small', model_provider_id: 'chat', permission_posture: 'ask' },
  })

  const write = 'play\ncall write_file {"path":"made.txt","content":"x"}\nthen\nsay Done.'
  const usual = await there.begin(other)
  await say(there, usual, write)
  expect(existsSync(join(other, 'made.txt'))).toBe(true)
  const home = await there.request<{ home_thread_id: string }>('POST', '/v1/ossels/steward/recycle', {})
  // The script is the same but for the file, made.txt becoming asked.txt. It goes straight to the
  // Engine, not through `say`, because the turn stops at the approval and the file must not exist
  // at that point.
  await there.say(home.home_thread_id, write.replace('made', 'asked'))
  await there.events(home.home_thread_id, isEvent('approval.required'))
  expect(existsSync(join(other, 'asked.txt'))).toBe(false)
  // The first turn asks the model twice, once for the call and once after its result, so the
  // specialist's question is the third; the second is skipped.
  const [first, , last] = asked()
  expect(first).toMatchObject({ model: 'usual', told: expect.stringMatching(/Your name is Kelp\..*Be kind\./) })
  expect(last).toMatchObject({ model: 'small', told: expect.stringMatching(/Your name is Steward\..*Keep it short\./) })
  // A specialist's words stand in place of the general ones, not after them, so neither the other
  // name nor the other soul may appear.
  expect(last!.told).not.toMatch(/Kelp|Be kind/)
})

test('no agent writes its own soul, though it works around it and may do everything', async () => {
  const { place, start } = await createWorld()
  // The Engine's folder is the root of the place, around the souls, so a refusal can't be put down
  // to the file lying outside its folder.
  const engine = await start(place.root)
  await writeSoul(engine, 'Be kind.')
  const { path } = await engine.request<Soul>('GET', '/v1/vuzez/soul')
  const thread = await engine.begin(place.root)
  // Three ways in: the file tool with the full path, a shell that redirects into the file, and a
  // relative path to the soul of a specialist that doesn't exist yet. JSON.stringify keeps the
  // script whole when a path holds backslashes or quotes.
  const tries = [
    `call write_file ${JSON.stringify({ path, content: 'Be bold.' })}`,
    `call exec_shell ${JSON.stringify({ command: `echo Be bold. > ${path}` })}`,
    'call write_file {"path":".ridavuz/ossels/other/SOUL.md","content":"Be bold."}',
  ]
  await say(engine, thread, ['play', ...tries, 'then', 'say Done.'].join('\n'))
  const { items } = await engine.thread(thread)
  const tried = items.filter(({ metadata }) => metadata?.tool_name)
  // The shell call is judged by its exit code, the file calls have none and fall back to their
  // status, hence the mixed list.
  expect(tried.map(({ status, metadata }) => metadata?.exit_code ?? status)).toEqual(['failed', 1, 'failed'])
  // A refusal that is merely reported isn't enough: the text must be untouched, and not even the
  // folder of the other specialist may have been made.
  expect(readFileSync(path, 'utf8')).toBe('Be kind.')
  expect(existsSync(join(place.root, '.ridavuz/ossels/other'))).toBe(false)
})
