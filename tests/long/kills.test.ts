/*
 * Kills one process of the application per round, at a random moment of a turn, and then starts it
 * again in the same place. Each start after the first checks the kill before it: all threads begun
 * so far must be listed, and none may still be in progress. Two things pass from round to round:
 * `begun`, the ids to be found again, and `orphan`, the Engine that outlived its host.
 */
import { expect, test } from 'vitest'
import { virtualDisplay } from '../../scripts/setup/display.mjs'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { isRunning, until } from '../helpers/processes.ts'

const rounds = 20

test('whatever is killed at whatever moment of a turn, nothing said is lost and the next start works', async () => {
  const place = placeForTest()
  const display = await virtualDisplay()
  const begun: string[] = []
  let orphan = 0
  for (let round = 0; round < rounds; round++) {
    // The victims take turns: round 0 kills the host, round 1 the browser, round 2 the engine,
    // round 3 the host again.
    const victim = (['host', 'browser', 'engine'] as const)[round % 3]!
    const moment = Math.random() * 600
    const at = `round ${round}: ${victim} after ${moment.toFixed()} ms`

    const application = await startForTest(place, { display: display.name })
    const engine = await application.engine()
    if (orphan) expect(engine.pid === orphan || !isRunning(orphan), `${at}: the Engine left is ours or gone`).toBe(true)
    const threads = await until(`${at}: no turn hangs`, async () => {
      // The host notes an Engine before it listens.
      const all = await engine.threads().catch(() => null)
      return all?.every(({ latest_turn_status: status }) => status !== 'in_progress') ? all : null
    })
    expect(threads.map(({ id }) => id).sort(), at).toEqual([...begun].sort())

    const thread = await engine.begin(place.folder)
    begun.push(thread)
    // A command that an Engine runs must not outlive it.
    engine.say(thread, victim === 'engine' ? 'run sleep 60' : 'What is in this folder?').catch(() => {})
    await new Promise((now) => setTimeout(now, moment))
    const pids = { host: application.pid, browser: await application.browserPid(), engine: engine.pid }
    process.kill(pids[victim], 'SIGKILL')

    // Only a killed host leaves an Engine behind. 0 stands for none and skips the check at the
    // next start.
    orphan = victim === 'host' ? pids.engine : 0
    if (victim === 'host') {
      await until(`${at}: only the Engine is left`, () => place.processes().every((pid) => pid === orphan))
      expect(isRunning(orphan), `${at}: the Engine works on`).toBe(true)
    } else {
      // Without its Engine the application still runs and has to be told to quit; after the
      // browser's death the rest must end by itself.
      if (victim === 'engine') await application.quit()
      await until(`${at}: nothing is left`, () => place.processes().length === 0)
    }
  }
  display.end()
}, 300_000)
