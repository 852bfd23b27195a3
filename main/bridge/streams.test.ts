/*
 * Drives event streams from the page's side: a test subscribes through the page's own channel,
 * then looks at the requests that went out, the frames that were pushed and the window's map of
 * subscriptions. The tests take their world from one starter, set its answers before subscribing
 * where the response matters, and move its clock by hand. Frames come after the subscribe call has
 * answered, so most checks have to settle first. The cases run from addresses and headers to
 * reloads, folder changes, changes of account and refused workspaces.
 */
import { expect, test } from 'vitest'
import type { StreamFrame, StreamSubscription } from '#core/records/streams.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createWorld, json, openBody } from './testing/world.ts'

async function start() {
  const world = createWorld()
  world.bind()
  const window = await world.openWindow()
  const subscribe = (subscription: StreamSubscription, from: WindowContext = window) =>
    world.pageOf(from).invoke('vl:subscribe', subscription) as Promise<string>
  // Advancing by nothing still runs what is due now. A stream that can't begin gets its one frame
  // from a timer of 0 ms, so without this the frames would still be empty.
  const settle = () => world.shell.clock.advance(0)
  /** What a page has heard, without the names of the streams. */
  const frames = (of: WindowContext = window) =>
    world
      .pageOf(of)
      .pushed('vl:frame')
      .map(([frame]) => {
        // The id differs for each subscription; without it, whole frames can be compared by value.
        const { subscription: _, ...part } = frame as StreamFrame
        return part
      })
  return { world, window, subscribe, settle, frames }
}

const thread = { stream: 'engine-thread', id: 't1', cursor: null } as const
const conversation = { stream: 'conversation', id: 't1', cursor: null } as const
/**
 * Has no cursor, so each use adds its own: null, a name such as 'fev1_a', or a number for the
 * board.
 */
const fleet = { stream: 'engine-fleet', id: 'run:1', limit: 50 } as const

// A cursor goes out as it was written: '0012' keeps its zeros in the address and in the header.
// Zero is sent for a conversation (since_seq=0) but left out for a fleet, where both null and 0
// mean no `after`. A thread's id is escaped in full, so 'a:b' becomes a%3Ab, while a fleet's
// 'run:1' keeps its colon. Rows without a third value expect no last-event-id header.
test.each<[StreamSubscription, url: string, lastId?: string]>([
  [thread, '/v1/threads/t1/events'],
  [{ ...thread, cursor: 12 }, '/v1/threads/t1/events?since_seq=12', '12'],
  [{ ...thread, id: 'a:b', cursor: '0012' }, '/v1/threads/a%3Ab/events?since_seq=0012', '0012'],
  [{ ...conversation, cursor: 0 }, '/v1/threads/t1/envelopes?stream=1&since_seq=0', '0'],
  [{ ...fleet, cursor: null }, '/v1/fleet/runs/run:1/events?limit=50'],
  [{ ...fleet, cursor: 'fev1_a' }, '/v1/fleet/runs/run:1/events?limit=50&after=fev1_a'],
  [
    { ...fleet, channel: 'mail', expectedWorkspace: '/project', cursor: 0 },
    '/v1/fleet/runs/run:1/board/events?limit=50',
  ],
  [
    { ...fleet, channel: 'mail', expectedWorkspace: '/project', cursor: 3 },
    '/v1/fleet/runs/run:1/board/events?limit=50&after=3',
  ],
])('%o is read from %s', async (subscription, path, lastId) => {
  const { world, subscribe } = await start()
  await subscribe(subscription)
  const [sent] = world.sent
  const { pathname, search } = new URL(sent!.url)
  expect(pathname + search).toBe(path)
  // Only the shared conversation goes to the platform with the account's token; the others carry
  // the key of the window's Engine.
  expect(sent!.headers).toMatchObject({
    accept: 'text/event-stream',
    authorization: subscription.stream === 'conversation' ? 'Bearer token-1' : 'Bearer engine-7002',
  })
  expect(sent!.headers['last-event-id']).toBe(lastId)
})

test('events reach the page at once and in order, under the id that it got', async () => {
  const { world, window, subscribe, settle } = await start()
  const body = openBody()
  world.answers = () => body.answer
  const id = await subscribe(thread)
  // Settling after each write, before the next one, proves that an event doesn't wait for its
  // successor.
  for (const seq of [1, 2, 3]) {
    body.write(`event: item.delta\ndata: {"seq":${seq}}\n\n`)
    await settle()
    expect(world.pageOf(window).pushed('vl:frame').at(-1)).toEqual([
      { subscription: id, kind: 'event', frame: { event: 'item.delta', data: { seq }, id: null } },
    ])
  }
  expect(world.asked).toEqual([])
  // The name is inside the data here and not on an `event:` line; isTurnCompletedFrame accepts
  // either. The three deltas before it asked for no look at the disk.
  body.write('data: {"event":"turn.completed"}\n\n')
  await settle()
  expect(world.asked).toEqual([['refreshDiskSpaceNow']])
  body.close()
  await settle()
  expect(window.subscriptions.size).toBe(0)
})

test('nothing is read for a page that is behind, and that silence ends no stream', async () => {
  const { world, window, subscribe, settle, frames } = await start()
  const body = openBody()
  world.answers = () => body.answer
  await subscribe(thread)
  await settle()
  const page = world.pageOf(window)
  await page.hangs()
  for (const seq of [1, 2, 3]) body.write(`data: ${seq}\n\n`)
  await world.shell.clock.advance(200_000)
  // Frames without an event, such as 'open', show up as their kind, so an 'end' during the long
  // wait would appear in the list.
  const told = () => frames().map(({ kind, frame }) => frame?.data ?? kind)
  // The first event still gets out; 2 and 3 wait until the page answers again, and none is lost.
  expect(told()).toEqual(['open', 1])
  await page.answers()
  await settle()
  expect(told()).toEqual(['open', 1, 2, 3])
})

test('one that is ended before it began makes no sound', async () => {
  const { world, window, subscribe, settle, frames } = await start()
  // An answer that never comes keeps both requests at the stage before 'open'.
  world.answers = () => new Promise<Response>(() => {})
  const id = await subscribe(thread)
  const other = await subscribe(thread)
  await world.pageOf(window).invoke('vl:unsubscribe', id)
  // An id that nobody holds is passed over without an error and leaves the other stream alone.
  await world.pageOf(window).invoke('vl:unsubscribe', crypto.randomUUID())
  await settle()
  expect(world.sent.map(({ signal }) => signal.aborted)).toEqual([true, false])
  expect([...window.subscriptions.keys()]).toEqual([other])
  expect(frames()).toEqual([])
})

/** What a window does when its page is loaded anew, and when it goes to another folder. */
function endWindowStreams({ subscriptions }: WindowContext) {
  // Aborts without a reason, and that matters: only an abort marked as known to the page keeps a
  // shared conversation from pushing a last frame. Each abort also removes its entry from this map
  // during the loop, which a Map allows.
  for (const subscription of subscriptions.values()) subscription.abort()
  subscriptions.clear()
}

test('nothing stays open for a page that is gone', async () => {
  const { world, window, subscribe, settle } = await start()
  const { clock } = world.shell
  world.answers = () => openBody().answer
  const reload = async () => {
    void window.window.page.reload()
    await clock.advance(100)
  }
  for (const subscription of [thread, conversation, { ...fleet, cursor: null }]) await subscribe(subscription)
  endWindowStreams(window)
  // The page is still there for a moment, and wants to go on.
  await subscribe(thread)
  await reload()
  await subscribe(thread)
  // The first three were ended with the window's streams. The fourth was opened by the old page
  // after that, so the subscribe that follows the reload aborts it at the latest. The fifth
  // belongs to the new page and stays.
  expect(world.sent.map(({ signal }) => signal.aborted)).toEqual([true, true, true, true, false])
  await settle()
  expect(world.pageOf(window).pushed('vl:frame')).toHaveLength(1)

  // Asked for by the old page, answered to another one.
  let give: (token: string) => void = () => {}
  world.token = new Promise((done) => {
    give = done
  })
  // Not awaited, because it hangs on the token until give() is called. By then the fence from the
  // old page no longer holds, so the stream is never followed: the count of requests stays at five
  // and no entry is left.
  void subscribe(conversation)
  await settle()
  endWindowStreams(window)
  await reload()
  give('token-1')
  await settle()
  expect([world.sent.length, window.subscriptions.size]).toEqual([5, 0])
})

test('a window that goes to another folder takes shared conversations along', async () => {
  const { world, window, subscribe, settle, frames } = await start()
  world.answers = () => openBody().answer
  await subscribe(thread)
  await subscribe(conversation)
  await settle()
  endWindowStreams(window)
  await settle()
  // The thread ends in silence, since it belongs to the folder. The conversation gets a retryable
  // end, which tells the page to open it again.
  expect(frames()).toEqual([{ kind: 'open' }, { kind: 'open' }, { kind: 'end', retryable: true }])
})

test('a shared conversation is only for who is signed in, and a moment without an answer signs nobody out', async () => {
  const signedOut = { kind: 'error', status: 401, retryable: false }
  const later = { kind: 'end', retryable: true }
  // A null person means that nobody is signed in, which is final. An undefined one means that
  // nobody can say, and a missing token with a person present means that it couldn't be had now;
  // both may be tried again.
  const cases = [
    [{ person: null, token: null }, signedOut],
    [{ person: undefined }, later],
    [{ token: null }, later],
  ] as const
  for (const [given, frame] of cases) {
    const { world, window, subscribe, settle, frames } = await start()
    Object.assign(world, given)
    expect(await subscribe(conversation)).toMatch(/^[0-9a-f-]{36}$/)
    // The id has to reach the page before the first frame that bears it, so nothing may be pushed
    // yet.
    expect(frames()).toEqual([])
    await settle()
    expect(frames()).toEqual([frame])
    expect([world.sent.length, window.subscriptions.size]).toEqual([0, 0])
  }

  const { world, window, subscribe, settle, frames } = await start()
  // Without a connection a thread is not rejected: it gets an id and then a retryable end.
  Object.assign(window.engine!, { connected: null })
  await subscribe(thread)
  await settle()
  expect(frames()).toEqual([later])

  // The key was refused and there is another one; then there is none, because nobody can say who is signed in.
  world.answers = ({ headers }) => (headers.authorization === 'Bearer token-2' ? openBody().answer : json({}, 401))
  world.renewed = 'token-2'
  await subscribe(conversation)
  await settle()
  expect(frames().at(-1)).toEqual({ kind: 'open' })
  expect(world.sent.map(({ headers }) => headers.authorization)).toEqual(['Bearer token-1', 'Bearer token-2'])
  // The person becomes unknown only while the request is answered, so the check before it passes
  // and the one after the 401 decides. The stream then ends as retryable and the 401 isn't passed
  // on.
  world.answers = () => {
    world.person = undefined
    return json({}, 401)
  }
  await subscribe(conversation)
  await settle()
  expect(frames().at(-1)).toEqual(later)
})

test('a shared conversation that is being opened comes along to another Engine of the same person', async () => {
  const { world, subscribe, settle, frames } = await start()
  let give: (token: string) => void = () => {}
  world.token = new Promise((done) => {
    give = done
  })
  const opened = subscribe(conversation)
  await settle()
  // The Engine changes while the subscription waits for its token. As the person is the same, the
  // stream opens, and the account's Engine is noted only then, so it is the new one.
  world.accountEngine = world.createEngine('/other')
  world.fresh = false
  world.answers = () => openBody().answer
  give('token-1')
  await opened
  await settle()
  expect(frames()).toEqual([{ kind: 'open' }])
})

test('conversations end with the sign-in that they belong to; others go on', async () => {
  const { world, window, subscribe, settle, frames } = await start()
  const second = await world.openWindow('/other')
  world.answers = () => openBody().answer
  const open = async () => {
    await subscribe(thread)
    await subscribe(conversation)
    await subscribe(conversation, second)
    await settle()
  }
  const last = (of: WindowContext) => frames(of).at(-1)
  await open()

  // Conversations are matched by the Engine that held the account when they were opened, so a
  // change at another one ends nothing.
  world.accountChange(world.createEngine('/unconcerned'), false)
  await settle()
  expect([last(window), last(second)]).toEqual([{ kind: 'open' }, { kind: 'open' }])
  expect(world.asked).toEqual([])
  world.accountChange(world.accountEngine, false)
  await settle()
  expect([last(window), last(second)]).toEqual(Array(2).fill({ kind: 'error', retryable: false }))
  // In order of opening: the first window's thread, its conversation, the second window's
  // conversation. The thread carries no account and goes on.
  expect(world.sent.map(({ signal }) => signal.aborted)).toEqual([false, true, true])
  // Plugins' interfaces were there for the same person.
  expect(world.asked).toEqual([window, second].map((of) => ['retireWindowGrants', of.window.page.id]))

  await open()
  await world.pageOf(window).invoke('vl:sign-out')
  expect(last(second)).toEqual({ kind: 'error', retryable: false })
  // The conversations opened next need somebody signed in again.
  world.person = 'person-1'

  // After a sleep the lines are dead.
  await open()
  await world.shell.computer.sleeps(60_000)
  expect([last(window), last(second)]).toEqual(Array(2).fill({ kind: 'end', retryable: true }))
})

test('a fleet is followed only in the folder that the page means', async () => {
  const { window, subscribe } = await start()
  const mail = { ...fleet, channel: 'mail', cursor: 0 } as const
  // Fails on the folder alone, before any Engine is looked up. The second call names the right
  // folder but finds no connection, and is refused with the same message. Neither gets as far as
  // an entry in the map.
  await expect(subscribe({ ...mail, expectedWorkspace: '/other' })).rejects.toThrow(/^Workspace changed$/)
  Object.assign(window.engine!, { connected: null })
  await expect(subscribe({ ...mail, expectedWorkspace: '/project' })).rejects.toThrow('Workspace changed')
  expect(window.subscriptions.size).toBe(0)
})
