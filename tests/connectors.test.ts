/** Tool servers beside a model that works: one that misbehaves costs its own tools only, and none outlives its Engine. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { toolProgram } from '#engine/connectors/testing/world.ts'
import { addToolServer, changeConnectors } from './helpers/connectors.ts'
import { type Engine, startEngine } from './helpers/engine.ts'
import { placeForTest } from './helpers/forTest.ts'
import { commandOf, killIfThere, until } from './helpers/processes.ts'
import { startModelService } from './modelService/service.ts'
import { nameInSettings } from './modelService/settings.ts'

const everything = '../node_modules/@modelcontextprotocol/server-everything/dist/index.js'

/**
 * The settings are written before `start` can be called, so an Engine finds its model service from
 * the beginning. Engines started here share one place, and with it the settings and the list of
 * processes that `programs` filters.
 */
async function createWorld() {
  const place = placeForTest()
  const service = await startModelService()
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  return {
    place,
    /** The tool servers that run. */
    programs: () => place.processes().filter((pid) => commandOf(pid).includes(toolProgram)),
    async start(folder: string) {
      mkdirSync(folder, { recursive: true })
      const engine = await startEngine(place, folder)
      // The tests may have killed the Engine themselves by then, so the end of a test must cope
      // with one that is gone.
      onTestFinished(() => killIfThere(engine.pid))
      return engine
    },
  }
}

/** What each call has come to, once the turn has ended. */
async function play(engine: Engine, thread: string, ...lines: string[]) {
  // The lines become a script for the model, where "then" parts one answer from the next: a call,
  // "then" and "say Done." make an answer that calls the tool and, after its result, one that
  // speaks.
  const turn = await engine.say(thread, ['play', ...lines].join('\n'))
  // Waits for this turn by its id, since the thread also holds the ends of earlier turns. A turn
  // whose calls fail must still complete, which the expectation below checks for each script.
  await engine.events(thread, ({ event, turn_id }) => event === 'turn.completed' && turn_id === turn)
  const { turns, items } = await engine.thread(thread)
  expect(turns.at(-1)).toMatchObject({ id: turn, status: 'completed' })
  // Leaves out earlier turns and whatever has no tool name, such as plain words, so the result
  // holds one item per call in the order of the thread.
  return items.filter(({ turn_id, metadata }) => turn_id === turn && metadata?.tool_name)
}

test('servers that are silent, flood us or die leave the turn and each other alone, and end with the Engine', async () => {
  const { place, programs, start } = await createWorld()
  const engine = await start(place.folder)
  const other = await start(join(place.root, 'other'))
  const [thread, elsewhere] = [await engine.begin(place.folder), await other.begin(join(place.root, 'other'))]
  // This Engine has finished a turn before any tool server is added. Its payment further down thus
  // shows that it takes up a change made through the other Engine.
  await play(other, elsewhere, 'say Nothing to do.')
  await addToolServer(engine, 'shop')
  await addToolServer(engine, 'silent', 'silent')
  const pay = 'call mcp_shop_edit_payment {"to":"Ann","amount":7}'

  // The payment comes last on purpose: it goes to the same server that has just flooded and then
  // died, so its success shows that the server can be used again within the same turn.
  const calls = await play(
    engine,
    thread,
    ...['call mcp_shop_flood {"line":"x"}', 'then', 'call mcp_shop_die {}', 'then', pay, 'then', 'say Done.'],
  )
  expect(calls.map(({ status, detail }) => [status, detail])).toEqual([
    ['failed', expect.stringContaining('far too much')],
    ['failed', expect.stringContaining('out of paper')],
    ['completed', expect.stringContaining('Paid 7 to Ann')],
  ])
  // Each turn would give it some time to begin.
  await changeConnectors(engine, 'DELETE', '/silent')
  // The Engine of another folder hears of all this by itself.
  expect(await play(other, elsewhere, pay, 'then', 'say Done.')).toMatchObject([{ status: 'completed' }])

  // `play` would wait for the end of a turn that hangs, so the message is sent without it.
  await engine.say(thread, 'play\ncall mcp_shop_hang {}')
  await until('the call waits', async () => (await engine.thread(thread)).items.at(-1)?.status === 'in_progress')
  // Counted while the call hangs. The number need only fall after the first kill, because the
  // other Engine still runs and may have tool servers of its own; nothing at all may be left after
  // the second.
  const before = programs().length
  killIfThere(engine.pid)
  await until('its programs have ended', () => programs().length < before)
  killIfThere(other.pid)
  await until('nothing is left', () => place.processes().length === 0)

  // Whoever goes on there finds no call that waits for ever.
  const again = await start(place.folder)
  // The killed Engine left its turn in progress. The new one has to give it another status before
  // the thread is used for a further payment.
  await until('the turn has ended', async () => (await again.thread(thread)).turns.at(-1)?.status !== 'in_progress')
  expect(await play(again, thread, pay, 'then', 'say Done.')).toMatchObject([{ status: 'completed' }])
})

test('a server that tells its environment knows none of our keys', async () => {
  const { place, start } = await createWorld()
  // Must come before the start, because a process gets its environment when it is started.
  Object.assign(place.environment, { RIDAVUZ_DEEPSEEK_KEY: 'key-of-ours', OPENAI_API_KEY: 'key-of-a-model' })
  const engine = await start(place.folder)
  const args = [fileURLToPath(new URL(everything, import.meta.url)), 'stdio']
  // Runs the server's script with the same Node that runs the tests, by a full path worked out
  // from this test's own place, so the Engine's folder doesn't matter.
  await changeConnectors(engine, 'POST', '', { name: 'everything', enabled: true, command: process.execPath, args })
  const [call] = await play(
    engine,
    await engine.begin(place.folder),
    'call mcp_everything_get-env {}',
    'then',
    'say So.',
  )
  // Finding the root of the place in the answer proves that an environment was really told.
  // Without that, the missing keys below would also pass on an empty or failed answer.
  expect(call).toMatchObject({ status: 'completed', detail: expect.stringContaining(place.root) })
  for (const secret of [engine.token, 'key-of-ours', 'key-of-a-model']) expect(call!.detail).not.toContain(secret)
})
