/*
 * Runs the setup tests' store against a fake host and a fake clock. `open` makes a world that
 * answers requests from its own runs, keys and queued log pages, and each test changes that world
 * to play a case. Calling `show` again builds a new store for the same person, so a start that was
 * written down is still there, as after a reload. The cases cover finding a start again, repeating
 * one that was refused for now, and reading a log to its end.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { RequestResult } from '#core/records/requests.ts'
import { createFakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createSetupTests } from './setupTests.ts'

const path = '/api/environments/boat/setup-tests'
const run = (id: string, state = 'running') => ({ id, state, environmentId: 'boat', revision: 1 })

/** Another person each time: what is written down for one must not reach the next test. */
let people = 0

function open() {
  const person = `ada${people++}`
  const runs: ReturnType<typeof run>[] = []
  /** By the key under which they were started. */
  const started = new Map<string, ReturnType<typeof run>>()
  // Log answers in order, one for each request; when they run out, the request is lost.
  const pages: Record<string, unknown>[] = []
  const fake = createFakeHost(({ operationKey, path }, line) => {
    if (line.startsWith('GET') && path.includes('?after=')) return pages.length ? ok(pages.shift()) : lost
    if (line.startsWith('GET')) return ok(operationKey ? { run: started.get(operationKey) ?? null } : { runs })
    // Looked up at each request, so a test can replace `world.start` midway.
    return world.start(operationKey!)
  })
  const world = {
    ...{ fake, runs, started, pages },
    // Notes the run under its key before answering, so a later search by key finds it.
    start(key: string): RequestResult | Promise<RequestResult> {
      started.set(key, run('r1'))
      return ok({ run: run('r1') })
    },
    keys: () => fake.sent.filter(({ method }) => method === 'POST').map(({ operationKey }) => operationKey),
    bodies: () => fake.sent.filter(({ method }) => method === 'POST').map(({ body }) => body),
    /** As after a reload. */
    show() {
      const tests = createSetupTests(fake.host, person, 'boat', fake.clock)
      const close = tests.open()
      onTestFinished(close)
      return { ...tests, close, state: tests.store.getState }
    },
  }
  return world
}

const lines = (from: number, count: number) =>
  Array.from({ length: count }, (_, at) => ({ n: from + at, text: `\x1b[31m${from + at}\x1b[0m`, stream: 'out' }))

test('a test that has begun is found again by whoever comes back, and no second one begins', async () => {
  const world = open()
  const begin = world.start
  // The run begins, but its answer never arrives.
  world.start = (key) => {
    begin(key)
    return new Promise(() => {})
  }
  const first = world.show()
  void first.start('{"setup":1}')
  await expect.poll(() => world.keys().length).toBe(1)
  first.close()
  const later = world.show()
  await expect.poll(() => later.state().log).not.toBeNull()
  // Adopting the found run forgets the key, which ends the pending state; the single key proves
  // that nothing was posted again.
  expect([later.state().isPending, world.keys().length]).toEqual([false, 1])
})

test('a start that must wait for another test goes out again as it was', async () => {
  const world = open()
  const begin = world.start
  world.start = () => refusal(409, 'environment_setup_test_running', 'Another test runs.')
  const tests = world.show()
  await tests.start('{"setup":1}')
  expect(tests.state()).toMatchObject({ problem: 'Another test runs.', isPending: true })
  world.start = begin
  // The new body is not what leaves: the first is still pending and goes out again under its old
  // key.
  await tests.start('{"setup":2}')
  expect(new Set(world.keys()).size).toBe(1)
  expect(world.bodies()).toEqual([{ setup: 1 }, { setup: 1 }])

  // The run adopted before has cleared the old start, so this one gets its own key. The search
  // finds no run under it, and the refusal is final.
  world.start = () => refusal(422, 'environment_setup_script_too_large', 'Too large.')
  await tests.start('{"setup":3}')
  expect(tests.state()).toMatchObject({ problem: 'Too large.', isPending: false })
})

test('a log is followed to its end, without colours, and keeps its lines when it breaks off', async () => {
  const world = open()
  const tests = world.show()
  const told = (state: string) => ({ id: 'r1', state })
  world.pages.push(
    { run: told('running'), lines: lines(1, 2), next: 2 },
    { run: told('running'), lines: [], next: 2 },
    { run: told('failed'), lines: lines(3, 1), next: 3 },
    { run: told('failed'), lines: [], next: 3 },
  )
  const done = tests.follow('r1')
  // Two pages are taken and two are left: `follow` now rests after the empty page, until the clock
  // moves by 500.
  await expect.poll(() => world.pages.length).toBe(2)
  await world.fake.wait(500)
  await done
  const text = () =>
    tests
      .state()
      .log?.pages.flat()
      .map(({ text }) => text)
  expect([text(), tests.state().log?.run?.state]).toEqual([['1', '2', '3'], 'failed'])
  // 2 is asked twice because the empty page in between didn't move the position.
  expect(world.fake.asked('?after=').map(({ path }) => path)).toEqual(
    [0, 2, 2, 3].map((at) => `${path}/r1?after=${at}`),
  )

  world.pages.push(
    { run: told('running'), lines: lines(1, 2), next: 2 },
    { run: told('running'), lines: lines(3, 1), next: 2 },
  )
  await tests.follow('r1')
  expect([text(), tests.state().log?.problem]).toEqual([['1', '2'], 'failed'])
})
