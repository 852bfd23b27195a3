/*
 * Drives the engine thread stream against a fake host and a real thread store, so that what is
 * checked is the outcome: the text shown, the connection states, the cursors asked for, and how
 * often the thread was read. `follow` wires these together, and `createWords` plays the Engine,
 * whose snapshot and events have to agree about numbering. Time moves only through `wait`, so a
 * retry or an answer arrives exactly where a test lets it. The last test replaces the fixed
 * scripts with seeded random ones and compares the page with a store that heard every event.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createFakeHost, type FakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createThreadStore } from '#renderer/foundation/thread/store.ts'
import { createRandomEngine, randomFrom } from '#renderer/foundation/thread/testing/randomEngine.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { streamBackoff } from './connection.ts'
import { createEngineThreadStream } from './stream.ts'

/** An Engine that says one word with each event. Its snapshot always has them all. */
function createWords(count: number) {
  const item = (seq: number) => ({
    id: `i${seq}`,
    turn_id: 't',
    kind: 'agent_message',
    status: 'completed',
    detail: `w${seq}`,
  })
  return {
    event: (seq: number, more: object = {}) => {
      const about = { thread_id: 'thr_1', turn_id: 't', item_id: `i${seq}` }
      return { seq, previous_seq: seq - 1, event: 'item.completed', ...about, payload: { item: item(seq) }, ...more }
    },
    add: (more = 1) => (count += more),
    // Reads `count` when it is called, so `add` changes what the next reading returns. Telling an
    // event doesn't raise `count`: a test that wants a later reading to contain it must call `add`
    // too.
    snapshot: () =>
      ok({ thread: { id: 'thr_1' }, items: Array.from({ length: count }, (_, at) => item(at + 1)), latest_seq: count }),
  }
}

/**
 * The pauses here are exactly 1000 ms times the attempt, without chance, so tests can check the
 * millisecond before a retry and the retry itself.
 */
function follow(words = createWords(0), answers?: FakeHost['answers']) {
  const fake = createFakeHost(answers ?? ((_, line) => (line.endsWith('thr_1') ? words.snapshot() : ok({ runs: [] }))))
  const store = createThreadStore({ threadId: 'thr_1' })
  const stream = createEngineThreadStream('thr_1', { ...fake, store, backoff: (attempt) => attempt * 1000 })
  const states: string[] = []
  // Notes a state only when the connection object is replaced, with the reason behind it if there
  // is one, as in "blocked: It is gone."
  store.subscribe(({ connection }, before) => {
    if (connection !== before.connection) states.push([connection.state, connection.reason].filter(Boolean).join(': '))
  })
  return {
    ...fake,
    fake,
    words,
    store,
    stream,
    states,
    // The path of the reviewer's blocks contains the thread's path as well, so only paths that end
    // in the id count as readings of the thread.
    reads: () => fake.asked('threads/thr_1').filter(({ path }) => path.endsWith('thr_1')).length,
    shown: () =>
      store
        .getState()
        .entries.all.flatMap((entry) => ('text' in entry ? [entry.text] : []))
        .join(' '),
    // Must not wait for `start` itself; `wait` lets the first reading finish, and only then is
    // there a line to open.
    async live() {
      void stream.start()
      await fake.wait()
      fake.line().open()
    },
  }
}

test('a thread is read whole, then followed from there', async () => {
  const { live, line, lines, shown, states, stream } = follow(createWords(2))
  await live()
  expect(lines).toMatchObject([{ subscription: { stream: 'engine-thread', id: 'thr_1', cursor: 2 } }])
  const { event } = createWords(0)
  // From cursor 2, event 3 fits. The second 3 and the 2 aren't above the cursor and are dropped,
  // and 4 names 3 as its predecessor, so it fits again.
  for (const seq of [3, 3, 2, 4]) line().event(event(seq))
  line().event('no event')
  line().event({ any: 'thing' }, 'stream.progress')
  expect([shown(), stream.cursor(), states]).toEqual(['w1 w2 w3 w4', 4, ['live']])
})

test('a missing event makes the page read anew, once, and without a word to the person', async () => {
  const { live, line, lines, wait, words, shown, states, reads } = follow(createWords(1))
  await live()
  words.add(3)
  // The cursor is 1 and this event names 3 before it, so 2 and 3 are missing. The snapshot already
  // has all four words. Event 5 reaches a line that has been given up, and must not cost another
  // reading.
  line().event(words.event(4))
  line().event(words.event(5))
  await wait()
  expect([reads(), lines.length, lines[0]!.closed]).toEqual([2, 2, true])
  line().open()
  expect([shown(), states]).toEqual(['w1 w2 w3 w4', ['live']])
})

test('numbers that never fit cost one reading each, not an endless loop', async () => {
  const { live, line, wait, words, shown, reads } = follow(createWords(1))
  await live()
  // The cursor is 1, but the event claims to follow 7. The first round causes a reading, which
  // ends at 1 again. In the second round the same event is taken despite the mismatch, and from
  // then on 2 isn't above the cursor, so it is dropped.
  const strange = words.event(2, { previous_seq: 7 })
  for (let round = 0; round < 5; round++) {
    line().event(strange)
    await wait()
  }
  expect([reads(), shown()]).toEqual([2, 'w1 w2'])
})

test('of two readings at once only the last one counts', async () => {
  const { live, fake, stream, wait, lines, shown } = follow(createWords(1))
  await live()
  const answers: ((late: string) => void)[] = []
  const snapshotOf = (detail: string) => ({
    ...{ thread: { id: 'thr_1' }, latest_seq: 1 },
    items: [{ id: 'i1', turn_id: 't', kind: 'agent_message', status: 'completed', detail }],
  })
  fake.answers = (_, path) =>
    path.endsWith('threads/thr_1') ? new Promise((done) => answers.push((text) => done(ok(snapshotOf(text))))) : lost
  const both = [stream.reload(), stream.reload()]
  // The later reading is answered first. The earlier answer then comes last, and would overwrite
  // "new" if the stream didn't ask whether its reading is still current.
  answers[1]!('new')
  await wait()
  answers[0]!('old')
  await Promise.all(both)
  expect([shown(), lines.length]).toEqual(['new', 2])
})

test('whatever comes back after the end changes nothing, and leaves no stream open', async () => {
  // Stops the stream while a reading is under way, while a line is being opened, and during the
  // pause before a retry.
  for (const moment of ['hydration', 'subscription', 'pause'] as const) {
    let go = () => {}
    const waits = new Promise<void>((done) => {
      go = done
    })
    const { fake, stream, store, wait, lines, words } = follow(createWords(1))
    if (moment === 'hydration') fake.answers = () => waits.then(words.snapshot)
    if (moment === 'subscription') fake.opening = waits
    if (moment === 'pause') fake.answers = () => lost
    void stream.start()
    await wait()
    stream.stop()
    const state = store.getState()
    go()
    await wait(60_000)
    // `toBe` compares identity, so even a dispatch that produced an equal state would fail here.
    expect(store.getState(), moment).toBe(state)
    expect(
      lines.filter(({ closed }) => !closed),
      moment,
    ).toEqual([])
    await stream.reload()
    expect(store.getState(), moment).toBe(state)
  }
})

test('after a loss it tries again, later each time, and goes on where it was', async () => {
  const { live, line, lines, wait, states, reads, words, shown } = follow(createWords(1))
  await live()
  line().event(words.event(2))
  const first = line()
  first.end()
  // A line that has ended is no longer listened to. If this were heard, the next subscription
  // would start at 3 instead of 2.
  first.event(words.event(3))
  await wait(999)
  expect(lines).toHaveLength(1)
  await wait(1)
  // This line ends without ever having opened, so it counts as a second failure in a row and the
  // pause grows to 2000 ms.
  line().end()
  await wait(1999)
  expect(lines).toHaveLength(2)
  await wait(1)
  line().open()
  line().end()
  // The line before had opened, which starts the count over: the pause is 1000 ms again, not 3000.
  await wait(1000)
  expect(lines.map(({ subscription }) => subscription.cursor)).toEqual([1, 2, 2, 2])
  // The fourth line was never opened by the test; hearing an event on it is enough to make the
  // state "live".
  line().event(words.event(3))
  expect(states).toEqual(['live', 'reconnecting', 'live', 'reconnecting', 'live'])
  expect([shown(), reads()]).toEqual(['w1 w2 w3', 1])
})

test('the pauses grow to 15 seconds, and no two pages wait alike', () => {
  // Chance 0 and 1 give both ends of each range. The upper end doubles from 500 ms and the lower
  // is half of it; the sixth attempt would reach 16,000 and is held at 15,000.
  const ranges = [1, 2, 3, 4, 5, 6, 40].map((attempt) => [0, 1].map((random) => streamBackoff(attempt, () => random)))
  expect(ranges).toEqual([
    [250, 500],
    [500, 1000],
    [1000, 2000],
    [2000, 4000],
    [4000, 8000],
    [7500, 15_000],
    [7500, 15_000],
  ])
})

test.each([
  [lost, 'reconnecting'],
  [refusal(500), 'reconnecting'],
  [refusal(409), 'reconnecting'],
  [ok({ thread: 'broken' }), 'reconnecting'],
  [refusal(404, 'thread_not_found', 'It is\ngone.'), 'blocked: It is gone.'],
  [refusal(401, undefined, 'not_for_people'), 'blocked'],
])('a conversation that answers %j is %s', async (answer, expected) => {
  const { fake, stream, states, wait, words, store } = follow(createWords(1))
  fake.answers = () => answer
  await stream.start()
  expect(states).toEqual([expected])
  // Everything but the conversation itself may fail, and it still shows.
  fake.answers = (_, path) => (path.endsWith('thr_1') ? words.snapshot() : lost)
  // A blocked stream doesn't try again by itself, however long it waits. Only a reload gets it
  // going, and the state must change at once, before any answer, which is why the reload isn't
  // awaited.
  if (expected.startsWith('blocked')) {
    await wait(100_000)
    expect(fake.lines).toHaveLength(0)
    void stream.reload()
    expect(store.getState().connection.state).toBe('reconnecting')
  }
  await wait(1000)
  fake.line().open()
  expect([store.getState().connection.state, store.getState().hydrated]).toEqual(['live', true])
})

test('at its end a stream says whether to come back, and how far it was', async () => {
  const end = { event: 'stream.end', reason: 'moved\naway', retryable: true }
  const { live, line, lines, wait, words, shown, states, reads, stream } = follow(createWords(3))
  await live()
  line().event({ ...end, last_seq: 3 }, 'stream.end')
  line().end()
  await wait(1000)
  line().open()
  // A `last_seq` of 0 is not compared with the cursor, so although the page is at 3, nothing
  // counts as missing and it isn't read again.
  line().event({ ...end, last_seq: 0 })
  await wait(1000)
  expect([reads(), lines.map(({ subscription }) => subscription.cursor)]).toEqual([1, [3, 3, 3]])
  line().open()
  // It told two more, and they never got here.
  words.add(2)
  // The end names 5 while the cursor is 3, so going on from 3 isn't enough: the next attempt
  // begins with a reading, and its line starts at 5.
  line().event({ ...end, last_seq: 5 })
  await wait(1000)
  expect([reads(), stream.cursor(), shown()]).toEqual([2, 5, 'w1 w2 w3 w4 w5'])
  line().open()
  // An end that doesn't say it may be retried blocks. An error without that word, in the next
  // test, leads to another attempt.
  line().event({ ...end, retryable: undefined })
  expect(states.at(-1)).toBe('blocked: moved away')
})

test.each([
  [{ retryable: false, message: 'No\u0007way' }, 'blocked: No way'],
  [{ retryable: false, status: 404 }, 'blocked'],
  [{ retryable: true, status: 503 }, 'reconnecting'],
  [{}, 'reconnecting'],
])('a stream that ends in the error %j is %s', async (error, expected) => {
  const { live, line, states } = follow()
  await live()
  line().error(error)
  expect(states).toEqual(['live', expected])
})

test('what the reviewer stopped is read anew after each event that can change it, one reading at a time', async () => {
  const { live, line, fake, wait, store, stream, words } = follow()
  await live()
  const waiting: ((ids: string[]) => void)[] = []
  const block = (receipt_id: string) => ({
    ...{ receipt_id, call_digest: '', tool_id: '', tool_name: '', gate: '', verdict: '' },
  })
  fake.answers = (_, path) => {
    if (!path.endsWith('blocks')) return path.endsWith('thr_1') ? words.snapshot() : ok({ runs: [] })
    return new Promise((done) => waiting.push((ids) => done(ok({ thread_id: 'thr_1', blocks: ids.map(block) }))))
  }
  const shown = () => store.getState().autoReviewBlocks.map(({ receipt_id }) => receipt_id)
  const failed = words.event(3, { event: 'item.failed' })
  failed.payload.item.kind = 'tool_call'
  // The first and third can change the blocks, the second can't. The third comes while the first
  // reading is still open, so it only leaves a wish, which is read once "early" has arrived.
  const events = [words.event(1, { event: 'thread.updated', payload: {} }), words.event(2), failed]
  for (const event of events) line().event(event)
  await wait()
  expect(waiting).toHaveLength(1)
  waiting[0]!(['early'])
  await wait()
  expect(waiting).toHaveLength(2)

  // A new reading of the whole conversation begins, and an event after it asks again: the old answer is nobody's.
  words.add(3)
  void stream.reload()
  await wait()
  waiting[2]!(['whole'])
  await wait()
  // The reading for the third event is still open, so this one waits behind it. Its answer "old"
  // belongs to the time before the reload and is discarded; then the fourth reading starts.
  line().event(words.event(4, { event: 'thread.updated', payload: {} }))
  waiting[1]!(['old'])
  await wait()
  expect(shown()).toEqual(['whole'])
  waiting[3]!(['new'])
  await wait()
  expect(shown()).toEqual(['new'])
})

test('who looks from outside sees the last 64 events and when they came', async () => {
  const page = globalThis as { __ridavuzSseReceipts?: { seq: number; event: string; at: number }[] }
  page.__ridavuzSseReceipts = []
  onTestFinished(() => {
    delete page.__ridavuzSseReceipts
  })
  const { live, line, words } = follow()
  await live()
  // 70 events with room for 64 push out the first six, so the list begins at 7.
  for (let seq = 1; seq <= 70; seq++) line().event(words.event(seq))
  expect(page.__ridavuzSseReceipts).toHaveLength(64)
  expect(page.__ridavuzSseReceipts[0]).toEqual({ seq: 7, event: 'item.completed', at: expect.any(Number) })
})

/** What stands in the transcript, and what waits. */
const essence = ({ entries, approvals, userInputs, activeTurnId, turns }: ThreadState) => ({
  entries: entries.all.flatMap((entry) =>
    'text' in entry && entry.kind !== 'agent_message' ? [entry.id, entry.text] : [],
  ),
  waiting: [...approvals.values()].filter(({ state }) => state === 'waiting').map(({ id }) => id),
  asked: [...userInputs.values()].filter(({ closed }) => !closed).map(({ id }) => id),
  turns: [...turns.values()].map(({ id, status }) => `${id} ${status}`),
  activeTurnId,
})

test('however badly the line behaves, the page ends up with what the Engine has', async () => {
  for (let seed = 1; seed <= 100; seed++) {
    const random = randomFrom(seed)
    const engine = createRandomEngine(random)
    const { fake, stream, store, wait, line, lines } = follow(undefined, (_, path) => {
      if (random() < 0.2) return random() < 0.5 ? lost : refusal(500)
      return path.endsWith('thr_1') ? ok(engine.snapshot()) : ok({ runs: [] })
    })
    void stream.start()
    let told = 0
    let heard: unknown = null
    for (let step = 0; step < 300; step++) {
      engine.step()
      if (random() < 0.2) await wait(random() * 3000)
      if (!lines.length) continue
      const open = line()
      if (heard !== open) {
        heard = open
        // Events are numbered from 1, so the cursor is also the index of the first event after it.
        told = Number(open.subscription.cursor)
        if (random() < 0.8) open.open()
      }
      while (told < engine.events.length && heard === line()) {
        // In 3 of 100 cases each, the line ends, an event is skipped, or an older one is repeated.
        // The next event is sent anyway, even on the line that just ended.
        const dice = random()
        if (dice < 0.03) open.end()
        else if (dice < 0.06) told++
        else if (dice < 0.09) open.event(engine.events[Math.max(0, told - 3)])
        open.event(engine.events[told++])
        // Only after a mishap does time pass here, so that a new line may take over; the loop then
        // stops and `told` is set from its cursor.
        if (dice < 0.09) await wait(random() * 200)
      }
    }
    engine.finishStopping()
    // From here on each answer succeeds, so the page has a fair chance to catch up before it is
    // compared.
    fake.answers = (_, path) => (path.endsWith('thr_1') ? ok(engine.snapshot()) : ok({ runs: [] }))
    await wait(100_000)
    line().open()
    for (const event of engine.events.slice(Number(line().subscription.cursor))) line().event(event)
    await wait()
    // The measure is a store that heard each event once and in order, without any snapshot.
    const whole = createThreadStore({ threadId: 'thr_1' })
    for (const event of engine.events) whole.dispatch({ type: 'engine', event: event as never })
    expect(essence(store.getState()), `seed ${seed}`).toEqual(essence(whole.getState()))
  }
})
