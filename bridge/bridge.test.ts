/*
 * Runs the bridge against a port made of plain collections, so no host is needed. What the globals
 * say lands in `sent` in the order of the calls, and `push` plays the host by calling the
 * listeners that the bridge put on a channel. Invocations answer from the table given to `start`,
 * with undefined where it has no entry. Much of the bridge works through promises and microtasks,
 * so a test awaits the call itself or `wait` before it looks at the outcome.
 */
import { expect, test } from 'vitest'
import type { HostPort } from '#core/bridge/port.ts'
import { checkValues } from '#core/channels/check.ts'
import { channels } from '#core/channels/table.ts'
import type { ChannelName, Invocation } from '#core/channels/types.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { StreamFrame } from '#core/records/streams.ts'
import { samples } from '#main/bridge/testing/samples.ts'
import { createGlobals, install } from './bridge.ts'

/** The host's end of the wire: it notes what comes, and answers what a test says. */
function start(answers: Partial<Record<ChannelName, unknown>> = {}) {
  const sent: [channel: ChannelName, ...values: unknown[]][] = []
  const hearers = new Map<string, Set<(...values: unknown[]) => void>>()
  const port: HostPort = {
    async invoke(channel, ...values) {
      sent.push([channel as ChannelName, ...values])
      const answer = answers[channel as ChannelName]
      return typeof answer === 'function' ? answer(...values) : answer
    },
    send: (channel, ...values) => void sent.push([channel as ChannelName, ...values]),
    listen(channel, hear) {
      const all = hearers.get(channel) ?? new Set()
      hearers.set(channel, all.add(hear))
      return () => void all.delete(hear)
    },
    pathForFile: async (file) => (file as { path?: string }).path ?? '',
  }
  const push = (channel: ChannelName, ...values: unknown[]) => {
    // Over a copy: a listener that takes itself or another one off while it is called doesn't
    // change who hears this push.
    for (const hear of [...(hearers.get(channel) ?? [])]) hear(...values)
  }
  return { ...createGlobals(port), port, sent, push, listening: (channel: string) => hearers.get(channel)?.size ?? 0 }
}

/**
 * A timer comes after the microtasks that are queued already and those that they queue, so a whole
 * chain of settled promises has run by then.
 */
const wait = () => new Promise((done) => setTimeout(done))

/** All functions of the five names, whatever group they are in. */
const functionsOf = (value: object): ((...values: unknown[]) => unknown)[] =>
  Object.values(value).flatMap((inner) => (typeof inner === 'function' ? [inner] : functionsOf(inner)))

test('every channel that a page speaks on has its function, which sends what the host wants to see', async () => {
  const { port: _, sent, push: __, listening, ...globals } = start()
  const spoken = new Set<string>()
  const heard: (() => unknown)[] = []
  for (const ask of functionsOf(globals)) {
    // Without a value it shows which channel it speaks on.
    sent.length = 0
    // The same argument serves both kinds: for an `on…` function it is a listener, which stays
    // registered for the last check of this test. Errors are swallowed because the port answers
    // undefined here, which some functions can't read, and the message has been noted by then.
    await Promise.resolve(ask(() => {})).catch(() => {})
    const [channel] = sent[0] ?? []
    if (channel === undefined) {
      heard.push(ask)
      continue
    }
    spoken.add(channel)
    if (channel === 'vl:subscribe') continue
    // A page uses it as a listener, and it is given an event.
    if (samples[channel as Invocation].length === 0) expect(sent[0]).toEqual([channel])
    const least = [...samples[channel as Invocation]] as unknown[]
    // Cuts trailing nulls off, as a page would leave such values out: ['a', null] becomes ['a'],
    // and the function has to put the null back where the host counts on it. The length comes
    // first because `at(-1)` of an empty list is undefined, which would keep the loop going.
    while (least.length > 0 && (least.at(-1) ?? null) === null) least.pop()
    sent.length = 0
    await Promise.resolve(ask(...least)).catch(() => {})
    const [, ...values] = JSON.parse(JSON.stringify(sent[0]))
    expect(() => checkValues(channel as Invocation, values), channel).not.toThrow()
  }
  const all = Object.keys(channels) as ChannelName[]
  // These are sent by themselves, once there is a stream, a display or a question.
  const own = ['vl:unsubscribe', 'vl:drafts-checked', 'vl:display-more', 'vl:display-close']
  // Equal in both directions: a channel of the table without a function fails here, and so does
  // one in `own` that some function has come to speak on.
  expect(all.filter((name) => channels[name].way !== 'push' && !spoken.has(name)).sort()).toEqual(own.sort())
  expect(all.filter((name) => channels[name].way === 'push' && listening(name) === 0)).toEqual([])
})

test('a page can change none of it', () => {
  // The globals can't be defined a second time, so this is the one test that installs them; the
  // others take theirs from `createGlobals`.
  install(start().port)
  const { ridavuz } = globalThis as unknown as { ridavuz: { state: unknown; appPrefs: { get: unknown } } }
  expect(() => {
    ridavuz.state = null
  }).toThrow()
  // The groups inside have to be frozen as well, since freezing the outer object leaves them open.
  expect(() => {
    ridavuz.appPrefs.get = null
  }).toThrow()
})

const state = (stateRevision: number | undefined, incarnation: string | null, id = 'person-1') =>
  ({ stateRevision, account: { signedIn: true, person: { id, name: 'Ada', initials: 'A' }, incarnation } }) as HostState

test('a request for a person says under which sign-in it was made, by the newest state', async () => {
  const { ridavuz, push, sent } = start({ 'vl:state': state(4, 'old') })
  const heard: (number | undefined)[] = []
  ridavuz.onState(({ stateRevision }) => heard.push(stateRevision))
  const me = { target: 'platform', method: 'GET', path: '/api/me', accountId: 'person-1' } as const
  const incarnationOf = async (envelope: Parameters<typeof ridavuz.request>[0]) => {
    await ridavuz.request(envelope)
    // The port notes a call before it answers, so the newest entry is this request; its second
    // element is the envelope as the host sees it.
    return (sent.at(-1)![1] as typeof envelope).accountIncarnation
  }
  // No state has come yet, and the bridge doesn't ask for one by itself.
  expect(await incarnationOf(me)).toBeUndefined()
  push('vl:state-changed', state(5, 'new'))
  // Both are older: a push that was overtaken, and an answer that was.
  push('vl:state-changed', state(3, 'old'))
  // The caller gets the answer that the host gave, although revision 5 stays the one that requests
  // go by.
  expect((await ridavuz.state()).stateRevision).toBe(4)
  expect(heard).toEqual([5, 3])

  expect(await incarnationOf(me)).toBe('new')
  expect(await incarnationOf({ ...me, accountIncarnation: 'own' })).toBe('own')
  expect(await incarnationOf({ ...me, accountId: 'person-2' })).toBeUndefined()
  expect(await incarnationOf({ ...me, accountId: undefined })).toBeUndefined()
  // A newer state without an incarnation takes the old one away, instead of leaving 'new' in
  // force.
  push('vl:state-changed', state(6, null))
  expect(await incarnationOf(me)).toBeUndefined()
})

test('300 events before the host has named their stream: 256 are heard, and the page sees the gap by their numbers', async () => {
  let name: (id: string) => void = () => {}
  const answer = new Promise((done) => {
    name = done
  })
  const { ridavuz, push, sent } = start({ 'vl:subscribe': () => answer })
  const heard: StreamFrame[] = []
  // Not awaited here: it settles once the stream has its name, and the events have to come before
  // that.
  const subscribed = ridavuz.subscribe({ stream: 'engine-thread', id: 't1', cursor: 0 }, (frame) => heard.push(frame))
  const event = (seq: number) =>
    push('vl:frame', {
      subscription: 's1',
      kind: 'event',
      frame: { event: 'item.delta', data: { seq, previous_seq: seq - 1 }, id: null },
    })
  for (let seq = 1; seq <= 300; seq++) event(seq)
  name('s1')
  const close = await subscribed
  event(301)
  // 257 to 300 found no room. Event 301 says that 300 came before it while the last one heard was
  // 256, which is how the gap shows.
  expect(heard.map(({ frame }) => (frame!.data as { seq: number }).seq)).toEqual([
    ...Array.from({ length: 256 }, (_, at) => at + 1),
    301,
  ])
  close()
  close()
  expect(sent.slice(1)).toEqual([['vl:unsubscribe', 's1']])
})

test("an answer to the host's question about drafts always comes", async () => {
  const { ridavuz, push, sent } = start({ 'vl:drafts-checked': () => Promise.reject(new Error('too late')) })
  // Nobody has begun to keep drafts, so there are none to lose.
  push('vl:check-drafts', 'c0')
  await wait()
  expect(sent.splice(0)).toEqual([['vl:drafts-checked', 'c0', { saved: true, active: false }]])
  const offs = [
    ridavuz.onCheckDrafts(() => {
      throw new Error('broken')
    }),
    ridavuz.onCheckDrafts(async () => ({ saved: true, active: false })),
  ]
  // Two listeners are there now, so the bridge's own answer stays out and each of them answers by
  // itself.
  push('vl:check-drafts', 'c1')
  await wait()
  expect(sent).toEqual([
    ['vl:drafts-checked', 'c1', { saved: false, active: true }],
    ['vl:drafts-checked', 'c1', { saved: true, active: false }],
  ])
  // A view that crashes takes its listeners along, and nobody can speak for what was written in it.
  for (const off of offs) off()
  push('vl:check-drafts', 'c2')
  await wait()
  expect(sent.slice(2)).toEqual([['vl:drafts-checked', 'c2', { saved: false, active: true }]])
})

test('what the host says right after the page has loaded waits for the first who listens', async () => {
  const { ridavuz, ridavuzNotify, push } = start()
  for (let at = 0; at < 10; at++) push('vl:run-action', `app.${at}`)
  push('vl:notification-open', 'conversation:t1')
  const heard: string[] = []
  // React mounts, unmounts and mounts again while it looks for mistakes.
  ridavuz.onRunAction((action) => heard.push(`never ${action}`))()
  const off = ridavuz.onRunAction((action) => heard.push(action))
  ridavuzNotify.onOpen((place) => heard.push(place))
  await wait()
  // Of ten actions the first eight are kept, app.0 to app.7. The notification waits in a queue of
  // its own and takes no room from them.
  expect(heard).toEqual([...Array.from({ length: 8 }, (_, at) => `app.${at}`), 'conversation:t1'])
  push('vl:run-action', 'now')
  push('vl:run-action', 5)
  off()
  // After the first delivery nothing is kept any more, so this is lost and the next listener
  // doesn't get it.
  push('vl:run-action', 'for nobody')
  ridavuz.onRunAction((action) => heard.push(action))
  await wait()
  expect(heard.slice(9)).toEqual(['now'])
})

test('a display gives its frames to who opened it', async () => {
  const none = start({ 'vl:display-open': { kind: 'unavailable' } })
  expect(await none.ridavuzDisplay.open(() => {})).toBeNull()

  const { ridavuzDisplay, push, sent } = start({ 'vl:display-open': { kind: 'open', id: 'd1' } })
  const heard: unknown[] = []
  const display = await ridavuzDisplay.open((frame) => heard.push(frame))
  display!.more(800, 600)
  push('vl:display-frame', { id: 'd1', kind: 'data' }, new Uint8Array([0, 255]))
  push('vl:display-frame', { id: 'd2', kind: 'data' }, new Uint8Array([1]))
  push('vl:display-frame', { id: 'd1', kind: 'end' })
  push('vl:display-frame', { id: 'd1', kind: 'end' })
  // The frame for d2 has no listener, and the second end finds none either, as the first one
  // removed it.
  expect(heard).toEqual([{ kind: 'data', data: new Uint8Array([0, 255]) }, { kind: 'end' }])
  display!.close()
  expect(sent.slice(1)).toEqual([
    ['vl:display-more', 'd1', 800, 600],
    ['vl:display-close', 'd1'],
  ])
})

test('a dropped file has a path, or null', async () => {
  const { ridavuz, port } = start()
  expect(await ridavuz.pathForFile({ path: '/a b.txt' })).toBe('/a b.txt')
  expect(await ridavuz.pathForFile({})).toBeNull()
  // The bridge looks the function up in the port at each call, so exchanging it here takes effect.
  port.pathForFile = () => Promise.reject(new Error('gone'))
  expect(await ridavuz.pathForFile({ path: '/a' })).toBeNull()
})
