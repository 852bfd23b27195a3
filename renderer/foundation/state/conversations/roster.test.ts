/*
 * Drives the roster through a simulated world, whose threads, groups and answers each test sets,
 * and pins down which conversations are listed, which are followed and when the list speaks. The
 * first three tests call the two choosing functions directly with made-up listings. The others go
 * through `start`: `sync` hands over listings, `world.settle` lets pending work and timers run,
 * `world.tell` sends events down a line, and then rows, lines, requests or reported failures are
 * compared. An assertion straight after `sync`, without `settle`, checks what must hold at once.
 */
import { beforeEach, expect, test } from 'vitest'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { type ConversationListing, newListing } from '#renderer/foundation/state/list/listings.ts'
import { createWorld, message, type World } from '#renderer/foundation/state/testing/world.ts'
import { chooseListed, chooseLive } from './choose.ts'
import { createSessionRoster, type RosterOptions } from './roster.ts'

beforeEach(() => localStorage.clear())

/**
 * Days past 31 roll over into February, so day 40 still comes after day 39 and the order holds.
 */
const at = (day: number) => new Date(Date.UTC(2026, 0, day)).toISOString()
const thread = (id: string, day: number, more: Partial<ConversationListing> = {}) =>
  newListing('thread', id, { updatedAt: at(day), ...more })
const group = (id: string, more: Partial<ConversationListing> = {}) => newListing('group', id, more)

test('the newest are listed, what is kept, and as many again that want attention', () => {
  // t0 is the newest and t39 the oldest; t25 to t39 want attention. The list goes in reversed, so
  // the order that comes out must stem from the dates. Expected are t0 to t11, the kept t20, then
  // t25 to t36: twelve of the fifteen that want attention.
  const all = Array.from({ length: 40 }, (_, place) => thread(`t${place}`, 40 - place, { attention: place >= 25 }))
  const ids = chooseListed(all.toReversed(), ['t20', null]).map(({ id }) => id)
  const range = (from: number, to: number) => Array.from({ length: to - from }, (_, place) => `t${from + place}`)
  expect(ids).toEqual([...range(0, 12), 't20', ...range(25, 37)])
})

test.each([
  ['the open one, then who wants attention', ['a', null], 'b', '', 'ab'],
  ['who is at work', [null, null], 'b', 'd', 'bd'],
  ['the home one if there is a place left', [null, 'a'], 'b', '', 'ab'],
  ['nobody else but those', [null, 'a'], 'bc', '', 'bc'],
])('with two places they go to %s', (_, keep, attention, busy, live) => {
  // a is the newest (day 9) and d the oldest (day 6). In the second case d gets a place although a
  // and b are newer, because it is at work. In the last one b and c fill both places, and the home
  // one goes without.
  const listed = [...'abcd'].map((id, place) => thread(id, 9 - place, { attention: attention.includes(id) }))
  const chosen = chooseLive([...listed, group('g')], keep, 2, (id) => busy.includes(id))
  // The shared g is chosen in each case, on top of the two places.
  expect([...chosen].sort().join('')).toBe(`${live}g`)
})

test('of shared conversations the newest are followed, the open one, and who is at work', () => {
  // g19 is the newest. Followed are the twelve newest, g8 to g19, with g0 as the open one and g1
  // as busy: fourteen in all, though the limit passed is 2, which therefore doesn't bind shared
  // ones.
  const groups = Array.from({ length: 20 }, (_, place) => group(`g${place}`, { updatedAt: at(place + 1) }))
  const live = chooseLive(groups, ['g0', null], 2, (id) => id === 'g1')
  expect([...live].sort()).toEqual(['g0', 'g1', ...groups.slice(8).map(({ id }) => id)].sort())
})

function start(world: World = createWorld(), options: RosterOptions = {}) {
  const roster = createSessionRoster(world.host, { clock: world.clock, ...options })
  const told: string[] = []
  // One text for each publication, so the length of `told` counts how often the list has spoken,
  // and its last item is what it said last.
  roster.subscribe(() => {
    const { rows } = roster.snapshot()
    told.push(rows.map(({ id, row }) => `${id} ${row.state}`).join(', '))
  })
  const row = (id: string) => roster.snapshot().rows.find((one) => one.id === id)
  return { world, roster, told, row }
}

test('the open conversation is read before all others, and those two at a time', async () => {
  const world = createWorld()
  const waiting: (() => void)[] = []
  for (const id of 'abcde') world.thread(id)
  world.answer = (line) => {
    const id = /^GET \/v1\/threads\/(\w)$/.exec(line)?.[1]
    // The answer is held back until the test calls it, which keeps a read in flight. Any other
    // request gets undefined here and isn't held back.
    return id ? new Promise((done) => void waiting.push(() => done(ok({ thread: { id }, latest_seq: 0 })))) : undefined
  }
  const { roster } = start(world)
  const read = () => world.fake.sent.flatMap(({ path }) => /threads\/(\w)$/.exec(path)?.[1] ?? []).join('')
  const answerOne = async () => {
    waiting.shift()!()
    await world.settle()
  }
  roster.sync(
    [...'abcde'].map((id, place) => thread(id, 9 - place)),
    { me: null, keep: ['d', 'e'] },
  )
  await world.settle()
  expect(read()).toBe('d')
  await answerOne()
  // With d answered, both places are free: e comes next as the home one, then a as the newest of
  // the rest.
  expect(read()).toBe('dea')
  await answerOne()
  expect(read()).toBe('deab')
  roster.sync(
    [...'abcde'].map((id, place) => thread(id, 9 - place)),
    { me: null, keep: ['c', 'e'] },
  )
  await world.settle()
  // a and b still hold both places here, yet c, now the open one, begins without either being
  // answered.
  expect(read(), 'whoever is opened doesn’t wait').toBe('deabc')
})

test('a thread that is shared is one row with one line', async () => {
  const { world, roster } = start()
  world.groups = [{ id: 'a' }]
  world.thread('a')
  roster.sync([thread('a', 1), group('a')], { me: 'ann', keep: ['a', null] })
  await world.settle()
  expect([roster.snapshot().rows.length, world.live()]).toEqual([1, ['a']])
  // Both listings carry the id a. The stream shows that the line is opened for the shared one, not
  // for the thread.
  expect(world.line('a')!.subscription.stream).toBe('conversation')
})

test('what a conversation asks is listed without the secrets in it', async () => {
  const { world, roster, row } = start()
  world.thread('a')
  roster.sync([thread('a', 1)], { me: null, keep: ['a', null] })
  await world.settle(100)
  const question = `Shall I use ghp_${'a1B2'.repeat(8)}?`
  world.tell('a', 'turn.started', { turn: { id: 'turn', thread_id: 'a', status: 'in_progress' } })
  world.tell('a', 'user_input.required', { input_id: 'q', request: { questions: [{ id: 'q', question }] } })
  await world.settle(100)
  expect(row('a')?.needs).toMatch(/Shall I use \[redacted\]\?$/)
})

test('a streaming reply tells the list nothing, until it ends', async () => {
  const { world, roster, told, row } = start()
  world.thread('a')
  roster.sync([thread('a', 1)], { me: null, keep: ['a', null] })
  await world.settle(100)
  const turn = { id: 'turn', thread_id: 'a', status: 'in_progress' }
  const reply = message('r', '', { kind: 'agent_message', status: 'in_progress' })
  world.tell('a', 'turn.started', { turn })
  world.tell('a', 'item.started', { item: reply }, { item_id: 'r' })
  await world.settle(100)
  const before = { count: told.length, row: row('a') }
  for (let piece = 0; piece < 1000; piece++) {
    world.tell('a', 'item.delta', { delta: 'word ', kind: 'agent_message' }, { item_id: 'r' })
  }
  await world.settle(100)
  // The thousand pieces may cause no publication, and the row must stay the very same object,
  // which the next line checks by identity.
  expect({ count: told.length, row: row('a') }).toEqual(before)
  expect(row('a')).toBe(before.row)
  world.tell('a', 'turn.completed', { turn: { ...turn, status: 'completed' } })
  await world.settle(100)
  expect([told.length - before.count, told.at(-1)]).toEqual([1, 'a resting'])
  expect(roster.snapshot().jobs).toMatchObject([{ id: 'a', outcome: { kind: 'ready', token: 'turn' } }])
})

test('a failure is reported once, and only if it happened before the page’s eyes', async () => {
  const { world, roster } = start()
  const failed = (id: string) => ({ id, thread_id: 'a', status: 'failed', error: 'no money' })
  // This turn had failed before the page came to know the thread, so it becomes the baseline and
  // isn't reported.
  world.thread('a').turns.push(failed('old'))
  roster.sync([thread('a', 1)], { me: null, keep: ['a', null] })
  await world.settle(100)
  expect(world.failures).toEqual([])
  world.tell('a', 'turn.completed', { turn: failed('turn') })
  await world.settle(100)
  // A new title makes the roster look at the same failed turn again; the failure must still be
  // reported only once.
  world.tell('a', 'conversation_title', { title: 'Other' })
  await world.settle(100)
  expect(world.failures).toEqual(['model not set; no money'])
})

test('whoever comes back is the same; only so many are waited for', async () => {
  const { world, roster } = start()
  const sync = (...ids: string[]) =>
    roster.sync(
      ids.map((id) => thread(id, 1)),
      { me: null, keep: ids },
    )
  sync('first')
  const { conv } = roster.get('first')!
  sync()
  expect([roster.has('first'), world.live()]).toEqual([false, []])
  // When `first` is asked for again, it and these 31 are parked: 32, just what is allowed, so its
  // session is still there.
  for (let other = 0; other < 31; other++) sync(`${other}`)
  sync('first')
  expect(roster.get('first')!.conv).toBe(conv)
  sync()
  // Now 33 others are parked after it, which pushes it out, and a new session is opened.
  for (let other = 0; other < 33; other++) sync(`x${other}`)
  sync('first')
  expect(roster.get('first')!.conv).not.toBe(conv)
})

test('another person sees nothing of the shared conversations, not even for a moment', async () => {
  const { world, roster, told } = start()
  world.thread('a')
  world.groups = [{ id: 'g' }]
  roster.sync([group('g'), thread('a', 1)], { me: 'ann', keep: [] })
  await world.settle(100)
  const before = roster.get('g')!.conv
  roster.sync([thread('a', 1)], { me: 'ben', keep: [] })
  // Nothing has settled since `sync`: the row of g must be gone and its line closed within that
  // very call.
  expect([told.at(-1), roster.snapshot().me, world.live()]).toEqual(['a resting', 'ben', ['a']])
  roster.sync([group('g')], { me: 'ann', keep: [] })
  // Ann gets a new session, because her parked one was dropped when Ben came.
  expect(roster.get('g')!.conv).not.toBe(before)
})

test('a shared conversation that the platform refuses says so, and speaks again when it is let in', async () => {
  const { world, roster, row } = start()
  world.groups = [{ id: 'g' }]
  world.answer = (line) =>
    line.endsWith('/threads/g') ? { status: 403, body: { error: { message: 'Not now' } } } : undefined
  roster.sync([group('g')], { me: 'ann', keep: [] })
  await world.settle(100)
  expect(row('g')).toMatchObject({
    row: { state: 'blocked', word: 'Disconnected' },
    cloudFailure: { kind: 'connection' },
  })
  world.answer = () => undefined
  // The refused line has given up, so it is this call that makes it try again.
  roster.wake('group')
  await world.settle(5000)
  expect(row('g')!.cloudFailure).toBeUndefined()
})
