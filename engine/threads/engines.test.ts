/*
 * Runs Engines as processes of their own on one store and checks how they share it: while some are
 * killed, stopped or frozen, and when several are given an answer at once. What one Engine does is
 * often read through another, which shows that the store carries it across. Some tests open that
 * store themselves, to hold the write, to watch it with a clock they move, or to fill it with
 * events.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createTestClock, systemClock } from '#core/clock.ts'
import { openStore } from '#engine/store/store.ts'
import { isEnd } from '#engine/testing/client.ts'
import { createEngines, type TestEngine } from '#engine/testing/engines.ts'
import { storm } from '#engine/testing/storm.ts'
import { addEvents, lastSeq } from './events.ts'
import { createTakeover } from './takeover.ts'

let engines: Awaited<ReturnType<typeof createEngines>>
beforeEach(async () => {
  engines = await createEngines()
})
afterEach(() => engines.end())

const many = (count: number): Promise<TestEngine[]> => Promise.all(Array.from({ length: count }, () => engines.start()))

const openTheStore = () => openStore({ folder: join(engines.folder, 'runtime'), clock: systemClock })

/** Stops its process between two writes: in the middle of one, it would keep all others from theirs. */
async function freeze({ process, pid }: TestEngine) {
  const store = await openTheStore()
  // Holding the write means that the Engine can't be inside one. The signal takes effect in its
  // own time, so the loop waits, still within the write, until Linux gives the process state as T,
  // for stopped.
  await store.write(() => {
    process.kill('SIGSTOP')
    while (!readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') T '));
  })
  store.stop()
}

// By hand, for longer: ENGINE_STORM=360 npx vitest run --project node engine/threads/engines
const seconds = Number(process.env.ENGINE_STORM ?? 4)

it('loses and doubles nothing while Engines are killed at random moments', {
  timeout: (seconds + 60) * 1000,
}, async () => {
  const outcome = await storm(engines, { seconds, engines: 4, threads: 6, followers: 2, killEvery: 150 })
  console.log(
    `${outcome.kills} kills, ${outcome.turns} turns, ${outcome.steers} steers, ${outcome.events} events heard`,
  )
  expect(outcome.findings).toEqual([])
  // A storm without a kill or a turn would find nothing wrong either, so at least one of both is
  // needed.
  expect(Math.min(outcome.kills, outcome.turns)).toBeGreaterThan(0)
})

it('leaves the turns of living Engines alone, and ends those of dead ones with what they have', async () => {
  const [one, two] = await many(2)
  const working = await one!.createThread()
  const cut = await two!.createThread()
  await one!.send(working, 'count 100000 5')
  await one!.eventsUntil(working, ({ payload }) => String(payload.delta).includes('2 '))
  const asked = await two!.run(cut, 'say so far\napprove ls', 'approval.required')
  // A stopped process is no dead one.
  await freeze(one!)
  const three = await engines.start()
  await two!.kill()
  const events = await three.eventsUntil(cut, isEnd, asked.at(-1)?.seq)
  // The order is that of `endTurn`: open asks, then open items, then the turn. Reading starts
  // after the approval request, so nothing older is in the list.
  expect(events.map((event) => event.event)).toEqual(['approval.decided', 'item.interrupted', 'turn.completed'])
  expect(events[0]?.payload).toMatchObject({ cancelled: true })
  expect((await three.snapshot(working)).turns).toMatchObject([{ status: 'in_progress' }])
  // The turn of `working` is in progress and yet missing here: the route tells what the asked
  // Engine runs itself, as `one` shows below.
  expect((await three.ask('GET', '/v1/threads/running')).body).toEqual([])
  one!.process.kill('SIGCONT')
  expect((await one!.ask('GET', '/v1/threads/running')).body).toMatchObject([{ id: working }])

  // Asked to end, an Engine ends its own turns before it goes.
  expect(await one!.stop()).toBe(0)
  expect(await three.snapshot(working)).toMatchObject({
    turns: [{ status: 'interrupted' }],
    items: [{}, { status: 'interrupted', detail: expect.stringMatching(/^1 2 /) }],
  })
})

it('hardly looks at a quiet store, and still ends the turn of an Engine that comes and dies later', async () => {
  const clock = createTestClock()
  const timers = vi.spyOn(clock, 'after')
  const store = await openStore({ folder: join(engines.folder, 'runtime'), clock })
  await createTakeover({ store, clock, log: () => {} }).start()
  // What is set up in the first 20 seconds isn't counted. After that, fewer than ten timers in 60
  // seconds means more than six seconds between them on average.
  await clock.advance(20_000)
  timers.mockClear()
  await clock.advance(60_000)
  expect(timers.mock.calls.length).toBeLessThan(10)

  const other = await engines.start()
  const thread = await other.createThread()
  await other.run(thread, 'approve ls', 'approval.required')
  const working = () => store.read((sql) => sql.all('select id from threads where runner is not null'))
  // A minute passes on the test clock while the other Engine lives, and its turn must stay. Once
  // it is dead, one second has to be enough.
  await clock.advance(60_000)
  expect(working()).toHaveLength(1)
  await other.kill()
  await clock.advance(1000)
  expect(working()).toEqual([])
  store.stop()
})

it('takes one answer when three Engines are given one at once, and tells whoever runs the turn', async () => {
  const all = await many(3)
  const thread = await all[0]!.createThread()
  for (let round = 0; round < 10; round++) {
    const asked = (await all[0]!.run(thread, 'approve ls', 'approval.required')).at(-1)
    // One Engine allows and two deny, and the one that allows changes with the round: 0, 1, 2, 0
    // and so on.
    const replies = await Promise.all(
      all.map((engine, at) =>
        engine.ask('POST', `/v1/approvals/${asked?.payload.approval_id}`, {
          decision: at === round % 3 ? 'allow' : 'deny',
        }),
      ),
    )
    const events = await all[1]!.eventsUntil(thread, isEnd, asked?.seq)
    const decided = events.filter((event) => event.event === 'approval.decided')
    expect(decided).toHaveLength(1)
    const allowed = decided[0]?.payload.decision === 'allow'
    // If the allowing answer came first, both denials are refused. If a denial came first, the
    // other one agrees with it and is accepted too, which makes two.
    expect(replies.filter((reply) => reply.status === 200)).toHaveLength(allowed ? 1 : 2)
    const tool = events.find((event) => event.item_id === asked?.item_id && event.event !== 'approval.required')
    expect(tool?.event).toBe(allowed ? 'item.completed' : 'item.failed')
  }
})

it('hears words and a stop through another Engine', async () => {
  const [one, two] = await many(2)
  const thread = await one!.createThread()
  const turn = (await one!.run(thread, 'steers 60000', 'turn.started'))[0]?.turn_id
  const path = `/v1/threads/${thread}/turns/${turn}`
  await two!.ask('POST', `${path}/steer`, { prompt: 'left' })
  // The interrupt must wait until the words have been heard, or it could end the turn before them.
  await two!.eventsUntil(thread, (event) => event.payload.delta === 'left')
  await two!.ask('POST', `${path}/interrupt`, {})
  const events = await one!.eventsUntil(thread, isEnd)
  expect(events.at(-1)?.payload.turn).toMatchObject({ status: 'interrupted' })
})

it('shows a reader that it missed something', async () => {
  const engine = await engines.start()
  const thread = await engine.createThread()
  const store = await openTheStore()
  const note = { event: 'note', payload: {} }
  for (let batch = 0; batch < 42; batch++) {
    await store.write((sql) => addEvents(sql, thread, Array(500).fill(note), new Date().toISOString()))
  }
  const last = store.read((sql) => lastSeq(sql, thread))
  expect(last).toBe(21_000)
  // The first event that comes is enough. A reader finds a gap where `previous_seq` isn't the
  // number it has: 5 is not 1000, but 1000 is.
  const first = async (since: number) => (await engine.eventsUntil(thread, () => true, since))[0]
  // No longer kept: the reader has 5 and is told the one after 1,000.
  expect(await first(5)).toMatchObject({ seq: 1001, previous_seq: 1000 })
  expect(await first(1000)).toMatchObject({ seq: 1001, previous_seq: 1000 })
  // More than the store has: it fits nothing, and is news to the reader.
  expect(await first(30_000)).toMatchObject({ seq: 30_001, previous_seq: 21_000 })
  store.stop()
})
