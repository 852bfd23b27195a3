/*
 * Runs a conversation's stream against a made-up platform and a fake host, and compares what the
 * store then shows. `createPlatform` keeps the record of envelopes and answers requests; `follow`
 * joins it to a store, a stream and a network that can be switched. Adding an envelope to the
 * platform sends nothing: a test hands it to the open line itself, or calls `tell`. A new line
 * exists only once the stream has read and subscribed, so a `wait` or an awaited `reload` has to
 * come before `line()`.
 */
import { expect, test } from 'vitest'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createThreadStore } from '#renderer/foundation/thread/store.ts'
import { compareCursors, previousCursorMatches } from './cursors.ts'
import { createConversationStream } from './stream.ts'

const ann = { id: 'ann', name: 'Ann' }
const ben = { id: 'ben', name: 'Ben' }

/** A platform with one conversation: a record of envelopes, and a computer that can be away. */
function createPlatform({ people = [ann, ben] } = {}) {
  // A cursor is the place in this array plus one, so `envelopes.slice(cursor)` is exactly what
  // follows that cursor. `tell` and the paged answers count on it, so nothing may be taken out.
  const envelopes: { cursor: number; source: string; event: unknown }[] = []
  // Counts engine events only. A platform event takes a cursor but no seq, so the two numbers may
  // drift apart.
  let seq = 0
  const platform = {
    envelopes,
    /** What the computer answers for the whole conversation; null while it is away. */
    computer: null as object | null,
    revision: 1,
    add(source: 'engine' | 'platform', event: unknown, actor?: object) {
      const previous_cursor = envelopes.length || null
      const cursor = envelopes.length + 1
      // The revision stays 1 even when a test raises `platform.revision`. So a record that is told
      // again carries an older revision than `/people` has just answered.
      envelopes.push({ cursor, previous_cursor, membership_revision: 1, source, event, actor } as never)
      return envelopes.at(-1)!
    },
    engine(event: string, payload: object, more: object = {}) {
      // Fields are filled from left to right: `previous_seq` takes the count before the step and
      // `seq` the one after it, 0 and 1 for the first event. In the other order both would be 0.
      const about = { previous_seq: seq++, seq, thread_id: 'thr_1', turn_id: 't1' }
      return platform.add('engine', { event, ...about, payload, ...more })
    },
    say: (id: string) =>
      platform.engine(
        'item.completed',
        { item: { id, turn_id: 't1', kind: 'agent_message', status: 'completed', detail: id } },
        { item_id: id },
      ),
    answers(path: string) {
      if (path.endsWith('/people')) {
        const all = people.map(({ id, name }) => ({ userId: id, displayName: name, role: 'member' }))
        return ok({ membershipRevision: platform.revision, people: all })
      }
      // Fits the plain reading, the one with `?items=0`, and the POST of the busy reading. A
      // request for envelopes falls through to the thread below, an answer without `envelopes`, so
      // the record has to come over the line.
      if (/\/computer(\?items=0)?$/.test(path)) return ok({ threadId: 'c1', result: platform.computer })
      return ok({ thread: { id: 'c1', title: 'Harbour' }, membership: { role: 'member', revision: 1 } })
    },
    /** What the computer says when it is there. */
    wake() {
      // Takes only what was said so far. A word said later raises `seq` but not `latest_seq`, so
      // the page can learn it from the record alone.
      const items = envelopes.flatMap(({ event }) => (event as { payload?: { item?: object } }).payload?.item ?? [])
      platform.computer = { thread: { id: 'thr_1' }, items, latest_seq: seq }
    },
  }
  return platform
}

function follow(platform = createPlatform(), shared: { reads?: Map<string, number> } = {}) {
  // Looks up `answers` at each request, so that a test can replace it after the page is built.
  const fake = createFakeHost((_, line) => platform.answers(line))
  let hearNetwork: ((online: boolean) => void)[] = []
  const network = {
    offline: false,
    isOffline: () => network.offline,
    subscribeOnline(listener: (online: boolean) => void) {
      hearNetwork.push(listener)
      return () => {
        hearNetwork = hearNetwork.filter((other) => other !== listener)
      }
    },
  }
  const store = createThreadStore({ threadId: 'thr_1', conversationId: 'c1', me: 'ann' })
  let listeners = 0
  // Counts what the stream subscribes; the tests listen on `store` itself and stay out of the
  // number.
  const subscribe = (listener: Parameters<typeof store.subscribe>[0]) => {
    const off = store.subscribe(listener)
    listeners++
    return () => {
      listeners--
      off()
    }
  }
  const watched = { ...store, subscribe }
  const stream = createConversationStream('c1', { ...fake, store: watched, network, backoff: () => 1000, ...shared })
  const states: string[] = []
  store.subscribe(({ connection }, before) => {
    if (connection !== before.connection) states.push([connection.state, connection.reason].filter(Boolean).join(': '))
  })
  const self = {
    ...fake,
    fake,
    platform,
    store,
    stream,
    states,
    network,
    listeners: () => [listeners, hearNetwork.length],
    setOnline(online: boolean) {
      network.offline = !online
      // Goes through a copy, so that a listener added by one of these calls isn't called in the
      // same round.
      for (const hear of [...hearNetwork]) hear(online)
    },
    shown: () =>
      store
        .getState()
        .entries.all.flatMap((entry) => ('text' in entry ? [entry.text] : []))
        .join(' '),
    /** The platform tells everything that the page's stream hasn't heard. */
    tell() {
      // Starts from the cursor the line was opened with, not from what it has heard since.
      // Envelopes that a test handed over by itself are therefore told a second time.
      const line = fake.line()
      for (const envelope of platform.envelopes.slice(Number(line.subscription.cursor ?? 0))) line.event(envelope)
    },
    async live() {
      void stream.start()
      await fake.wait()
      fake.line().open()
      self.tell()
    },
  }
  return self
}

test('places in the record compare as numbers, however they are written', () => {
  const places = ['9', 10, '11', '100000000000000000001', '100000000000000000002', 'a1', 'b1', 'a10']
  const sorted = [...places.slice(0, 5), ...places.slice(5)].sort((a, b) => compareCursors(a, b))
  // As plain text '10' would stand before '9'.
  expect(sorted.indexOf('9')).toBeLessThan(sorted.indexOf(10))
  expect([compareCursors('10', 9), compareCursors(7, '7'), compareCursors('b1', 'a10'), compareCursors('a1', 'b1')])
    // A longer text comes later, whatever is in it.
    .toEqual([1, 0, -1, -1])
  const starts = [null, 0, '0'] as const
  // Null, 0 and '0' all say that nothing came before, so all nine pairs have to match.
  expect(starts.flatMap((a) => starts.map((b) => previousCursorMatches(a, b)))).not.toContain(false)
  expect([previousCursorMatches(null, 7), previousCursorMatches(7, null), previousCursorMatches('7', 7)]).toEqual([
    ...[false, false, true],
  ])
})

test('a conversation appears once its record has reached the present', async () => {
  const platform = createPlatform()
  for (const word of ['one', 'two']) platform.say(word)
  platform.wake()
  platform.say('three')
  const { stream, wait, line, states, shown, store, tell } = follow(platform)
  void stream.start()
  await wait()
  expect(line().subscription).toEqual({ stream: 'conversation', id: 'c1', cursor: null })
  line().open()
  line().event(platform.envelopes[0])
  // The computer has answered seq 2 and the record is only at 1. So nothing is drawn, and the open
  // line isn't called live yet.
  expect([shown(), states]).toEqual(['', []])
  tell()
  expect([shown(), states, store.getState().title]).toEqual(['one two three', ['live'], 'Harbour'])
  expect([...store.getState().people.keys()]).toEqual(['ann', 'ben'])
})

test('a record that can be read at once is one change, and the line goes on from its end', async () => {
  const platform = createPlatform()
  for (const word of ['one', 'two', 'three']) platform.say(word)
  const answers = platform.answers
  platform.answers = (path) => {
    if (!path.includes('/envelopes')) return answers(path)
    // Since 0 gives cursors 1 and 2 and says there is more; since 2 gives cursor 3 and ends it.
    // The line then has to begin at 3.
    const since = Number(path.split('=')[1])
    return ok({ envelopes: platform.envelopes.slice(since, since + 2), more: since === 0 }) as never
  }
  const { stream, wait, line, states, shown, store } = follow(platform)
  const drawn: string[] = []
  // Every change of the store adds an entry, so a single entry proves that both pages of the
  // record arrived as one change.
  store.subscribe(() => drawn.push(shown()))
  void stream.start()
  await wait()
  expect([line().subscription, drawn]).toEqual([{ stream: 'conversation', id: 'c1', cursor: 3 }, ['one two three']])
  line().open()
  platform.say('four')
  line().event(platform.envelopes[3])
  expect([shown(), states]).toEqual(['one two three four', ['live']])
})

test('a record that never reaches the present is shown after two seconds', async () => {
  const platform = createPlatform()
  platform.say('one')
  // The record ends at seq 1 and can't reach 99, so only the time limit can bring it to the
  // screen.
  platform.computer = { thread: { id: 'thr_1' }, latest_seq: 99 }
  const { live, wait, states, shown } = follow(platform)
  await live()
  await wait(1999)
  expect(shown()).toBe('')
  await wait(1)
  expect([shown(), states]).toEqual(['one', ['live']])
})

test('reading anew while the computer is away takes nothing off the screen', async () => {
  const { live, platform, stream, wait, line, tell, shown, store } = follow()
  for (let at = 1; at <= 20; at++) platform.say(`w${at}`)
  await live()
  const before = shown()
  expect(before.split(' ')).toHaveLength(20)
  // What a page draws is what stands once the work at hand is done.
  const drawn = new Set<string>()
  // Reads the text after the synchronous work, so a state between two changes doesn't count. From
  // the opening of the line to the next `await` nothing pauses, so even the twenty words told
  // again are seen only together with the last one.
  store.subscribe(() => queueMicrotask(() => drawn.add(shown())))
  platform.revision = 4
  void stream.reload()
  await wait()
  line().open()
  tell()
  platform.say('more')
  line().event(platform.envelopes.at(-1))
  expect([shown(), store.getState().membershipRevision]).toEqual([`${before} more`, 4])
  expect(stream.cursor()).toBe(21)

  platform.wake()
  void stream.reload()
  await wait()
  // With the computer back, the page goes on from its last cursor instead of having the record
  // told again.
  expect(line().subscription.cursor).toBe(21)
  expect([...drawn]).toEqual([`${before} more`])
})

test.each<[string, (page: ReturnType<typeof follow>) => void]>([
  ['another reading', ({ stream }) => void stream.reload()],
  ['a refusal', ({ line }) => line().error({ retryable: false })],
  ['the end of the network', ({ setOnline }) => setOnline(false)],
])('a record that is told again and cut short by %s takes nothing off the screen', async (_, cut) => {
  const page = follow()
  const { live, platform, stream, wait, line, tell, shown, setOnline } = page
  for (const word of ['one', 'two', 'three']) platform.say(word)
  await live()
  await stream.reload()
  line().open()
  // Only the first of three words is told again before the cut, so a page that had cleared itself
  // would be left with 'one'.
  line().event(platform.envelopes[0])
  cut(page)
  await wait(60_000)
  expect(shown()).toBe('one two three')
  platform.say('four')
  platform.wake()
  setOnline(true)
  // A refusal blocks the line until somebody asks, and the return of the network changes nothing
  // there. Only this call brings that case back.
  await stream.reload()
  line().open()
  tell()
  expect([shown(), page.states.at(-1)]).toEqual(['one two three four', 'live'])
})

test('a record that is told again neither waits for old authors nor brings back an old revision', async () => {
  const { live, platform, stream, wait, line, tell, shown, store } = follow()
  platform.add('platform', { type: 'queue.dropped', entryId: 'e0' })
  // No author is known and two people are present, so this event holds up 'one' for two seconds at
  // the first telling.
  platform.engine('turn.started', { turn })
  platform.say('one')
  await live()
  await wait(2000)
  platform.revision = 4
  await stream.reload()
  line().open()
  tell()
  // No time has passed since the second telling, so nothing was held up again, and revision 1 in
  // the envelopes didn't replace 4.
  expect([shown(), store.getState().membershipRevision]).toEqual(['one', 4])
})

test('an envelope that can’t be read costs one reading, and all others show', async () => {
  const platform = createPlatform()
  for (const word of ['one', 'two', 'bad', 'three', 'worse', 'four']) platform.say(word)
  for (const { cursor, event } of platform.envelopes) {
    // Swaps the envelope in place, so the cursors of the others stay right.
    if ([3, 5].includes(cursor)) platform.envelopes[cursor - 1] = { cursor, source: 'nobody', event }
  }
  const { live, wait, line, lines, tell, shown, asked } = follow(platform)
  await live()
  // More rounds than are needed: one whose line is still open is told nothing, and a further
  // reading would show in the counts below.
  for (let round = 0; round < 5; round++) {
    await wait()
    if (line().closed) continue
    line().open()
    tell()
  }
  expect(shown()).toBe('one two three four')
  // One reading at the start and one for each of the two bad envelopes.
  expect([asked('/people').length, lines.length]).toEqual([3, 3])
})

const turn = { id: 't1', thread_id: 'thr_1', status: 'in_progress' }
/**
 * `engineTurnId` is the `turn_id` of the engine's events; by it the author finds the turn.
 */
const started = (author = ben) => ({ type: 'queue.started', entryId: 'e1', engineTurnId: 't1', author })

test.each([
  ['before', 'Ben', 0],
  ['within two seconds', 'Ben', 1999],
  ['after two seconds', undefined, 2001],
])('an event whose author comes %s is by %s', async (when, author, ms) => {
  const { live, platform, line, wait, store, shown } = follow()
  await live()
  const tell = (envelope: unknown) => line().event(envelope)
  if (when === 'before') tell(platform.add('platform', started()))
  tell(platform.engine('turn.started', { turn }))
  tell(platform.say('one'))
  // 'one' needs no author itself, but stays behind the turn that waits, so that the order is kept.
  expect(shown()).toBe(when === 'before' ? 'one' : '')
  await wait(ms)
  // At 2001 ms the turn has already been passed on without a name, and an author who comes now
  // isn't added to it.
  if (when !== 'before') tell(platform.add('platform', started()))
  tell(platform.say('two'))
  const { entries, turns } = store.getState()
  expect([shown(), turns.get('t1')?.author?.name]).toEqual(['one two', author])
  expect(entries.all).toHaveLength(2)
})

test('a decision names who made it, when that is the same decision; alone, nobody is waited for', async () => {
  // In the second case Ben's 'deny' belongs to the same approval and ends the wait, but it isn't
  // the decision 'allow', so his name is left out. In the third, one person is alone and the
  // decision shows at once.
  for (const [answered, people, name] of [
    ['allow', [ann, ben], 'Ben'],
    ['deny', [ann, ben], undefined],
    ['allow', [ann], undefined],
  ] as const) {
    const { live, platform, line, store } = follow(createPlatform({ people: [...people] }))
    await live()
    line().event(platform.engine('approval.required', { approval_id: 'a1', tool_name: 'exec_shell' }))
    line().event(platform.engine('approval.decided', { approval_id: 'a1', decision: 'allow' }))
    const state = () => store.getState().approvals.get('a1')
    expect(state()?.state).toBe(people.length > 1 ? 'waiting' : 'allowed')
    const answer = { type: 'approval.answered', approvalId: 'a1', decision: answered, state: 'confirmed' }
    line().event(platform.add('platform', answer, ben))
    expect([state()?.state, state()?.decidedBy?.name]).toEqual(['allowed', name])
  }
})

test('without a network it rests, and comes back with it, whatever it was doing', async () => {
  // Each function brings the page to the moment at which the network goes; the first does nothing,
  // so the cut comes before any answer.
  const doing = {
    async hydrating() {},
    async opening({ wait }: ReturnType<typeof follow>) {
      await wait()
    },
    async 'waiting for the present'({ wait, line }: ReturnType<typeof follow>) {
      await wait()
      line().open()
      await wait(500)
    },
    async live({ wait, line, tell }: ReturnType<typeof follow>) {
      await wait()
      line().open()
      tell()
      await wait(2000)
    },
    async 'waiting after a loss'({ wait, line }: ReturnType<typeof follow>) {
      await wait()
      line().end()
    },
  }
  for (const [what, until] of Object.entries(doing)) {
    const platform = createPlatform()
    platform.say('one')
    platform.wake()
    // The record holds one event and the computer claims nine. So the page waits for the present,
    // is still waiting after 500 ms, and goes live only after two seconds.
    platform.computer = { ...platform.computer, latest_seq: 9 }
    const page = follow(platform)
    void page.stream.start()
    await until(page)
    page.setOnline(false)
    await page.wait(60_000)
    expect(page.states.at(-1), what).toBe('offline')
    // After a loss the line ended by itself and the page had none to close. While hydrating there
    // is no line yet, and an empty list passes.
    expect(
      page.lines.every(({ closed }) => closed || what === 'waiting after a loss'),
      what,
    ).toBe(true)
    page.setOnline(true)
    await page.wait()
    page.line().open()
    page.tell()
    await page.wait(2000)
    expect([page.states.at(-1), page.shown()], what).toEqual(['live', 'one'])
  }
})

test('a loss without a network waits for the network, not for a time', async () => {
  const { live, line, lines, wait, states, network, setOnline } = follow()
  await live()
  // Sets the flag without telling the listeners, so the page can learn of it only by asking when
  // its line ends.
  network.offline = true
  line().end()
  await wait(60_000)
  // A try by time would have come after one second; a minute later there is still just the first
  // line.
  expect([states, lines.length]).toEqual([['live', 'offline'], 1])
  setOnline(true)
  await wait()
  line().open()
  expect(states.slice(2)).toEqual(['reconnecting', 'live'])
})

test('who is removed reads so and stays out; another role only reads anew', async () => {
  const { live, line, wait, states, asked, setOnline } = follow()
  await live()
  line().event({ reason: 'role_changed' }, 'membership.changed')
  await wait()
  // Reading anew doesn't report 'reconnecting' unless the line was blocked, so the state stays
  // 'live' throughout.
  expect([asked('/people').length, states]).toEqual([2, ['live']])
  line().open()
  line().event({}, 'membership.changed')
  expect(states.at(-1)).toBe("blocked: You're no longer in this session")
  // A blocked line doesn't turn 'offline', so the return of the network finds nothing to take up,
  // and the people aren't read a third time.
  setOnline(false)
  setOnline(true)
  await wait(60_000)
  expect(asked('/people')).toHaveLength(2)
})

test('two pages’ worth of one busy conversation read its computer once every five seconds', async () => {
  // An entry at least five seconds old goes when somebody reads. At 1500 ms this one is still too
  // young; the reading at 6500 removes it.
  const reads = new Map<string, number>([['long ago', 0]])
  const pages = [
    follow(createPlatform({ people: [ann] }), { reads }),
    follow(createPlatform({ people: [ann] }), { reads }),
  ]
  const posts = () => pages.flatMap(({ asked }) => asked('POST').map(({ at }) => at)).sort((a, b) => a - b)
  for (const { live, line, platform } of pages) {
    await live()
    line().event(platform.engine('turn.started', { turn }))
  }
  // Each page has a time of its own, so both move on in small steps, side by side. Otherwise one
  // would be far ahead when it writes into the shared `reads`.
  for (let ms = 0; ms < 12_000; ms += 100) for (const { wait } of pages) await wait(100)
  // Both wake at 1500 ms; the first reads, the other sees that and waits five seconds more. So
  // there are three readings in all, not three for each page.
  expect(posts()).toEqual([1500, 6500, 11_500])
  expect([...reads.keys()]).toEqual(['c1'])
  const [first] = pages
  expect(first!.asked('POST')[0]).toMatchObject({
    path: '/v1/threads/c1/computer',
    body: { operation: { kind: 'read', request: {} }, membershipRevision: 1 },
  })

  // From here on the first page's reading is refused with a stale revision, which has to make it
  // read the conversation anew.
  first!.fake.answers = (_, line) =>
    line.startsWith('POST') ? refusal(409, 'membership_revision_stale') : first!.platform.answers(line)
  for (const { wait } of pages) await wait(10_000)
  expect(first!.asked('/people')).toHaveLength(2)
  for (const { stream, wait } of pages) {
    stream.stop()
    await wait(60_000)
  }
  // At one reading in five seconds, a minute would add about twelve; a stopped page must add none.
  expect(posts().length).toBeLessThan(7)
})

test('started, stopped and started again, it listens once', async () => {
  const { stream, listeners, wait } = follow()
  void stream.start()
  void stream.start()
  await wait()
  // The second start has to let go of what the first one subscribed, in the store and at the
  // network.
  expect(listeners()).toEqual([1, 1])
  stream.stop()
  expect(listeners()).toEqual([0, 0])
  void stream.start()
  // There is no `wait` here: listening begins within `start` itself, before any answer.
  expect(listeners()).toEqual([1, 1])
})
