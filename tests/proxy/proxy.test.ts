/*
 * Lets eight people talk at once, each in a conversation of their own, through one faulty proxy to
 * one Engine, with no browser involved. Once all have finished, the line is calmed and each
 * conversation is read from the Engine directly, then compared with what its person sent and sees.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Clock } from '#core/clock.ts'
import { createEngines, type TestEngine, token } from '#engine/testing/engines.ts'
import { hostOverHttp } from './hostOverHttp.ts'
import { sitDown } from './person.ts'
import { startProxy } from './proxy.ts'
import { whole } from './whole.ts'

let engines: Awaited<ReturnType<typeof createEngines>>
let engine: TestEngine
beforeAll(async () => {
  engines = await createEngines()
  engine = await engines.start()
})
afterAll(() => engines.end())

/** Ten times as fast, so that pages wait for what is lost a tenth as long. */
const hurried: Clock = {
  // Both readings and the timers must be scaled alike: a wait of 5000 ms fires after 500 real ms,
  // when `elapsed` has also grown by 5000.
  now: () => Date.now() * 10,
  elapsed: () => performance.now() * 10,
  after(ms, run) {
    const timer = setTimeout(run, ms / 10)
    return () => clearTimeout(timer)
  },
}

test('over a line that loses, cuts, skips and repeats, every message arrives once and pages show what is', async () => {
  const proxy = await startProxy(engine.url)
  const threads = await Promise.all(Array.from({ length: 8 }, () => engine.createThread()))
  const people = threads.map((thread) => sitDown(hostOverHttp(proxy.url, token), thread, hurried))
  const told = await Promise.all(people.map((person) => person.talk(24)))
  proxy.calm()

  for (const [at, person] of people.entries()) {
    const { snapshot, said, shows } = await whole(engine, threads[at]!)
    const { taken, problems } = told[at]!
    expect(problems).toEqual([])
    expect(said).toEqual(taken)
    expect(await person.shows(snapshot.latest_seq)).toEqual(shows)
    person.leave()
  }
  // Without this the test could pass on a line that hardly ever failed. Faults seen fewer than ten
  // times remain in the list, so a failure names them.
  expect(
    Object.entries(proxy.faults).filter(([, count]) => count < 10),
    'each fault happened often',
  ).toEqual([])
  await proxy.stop()
})
