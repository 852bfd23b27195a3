/*
 * Drives the whole presence from its two sources, the window's own roster and the board shared
 * between windows, and reads the resulting status, with a test clock in place of real waiting. A
 * test sets the place, feeds jobs through own or others, advances the clock past the debounce and
 * holding times, and then checks what is shown. The last test leaves the presence out and follows
 * focus and visibility of the document directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { VuzezApi } from '#core/bridge/hostApi.ts'
import { createTestClock } from '#core/clock.ts'
import type { VuzezJob } from '#core/vuzez/job.ts'
import type { RosterSnapshot, SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import { followAttention } from './attention.ts'
import { createVuzezPresence } from './presence.ts'

/**
 * A resting job without outcome; whatever is in more wins, as it is spread last.
 */
const job = (id: string, more: Partial<VuzezJob> = {}): VuzezJob => ({
  ...{ id, cloud: false, home: false, title: id, folder: null, state: 'resting', act: 'rest', kind: null, agents: 0 },
  ...{ spans: [], failed: null, need: null, outcome: null, seq: 1, live: true },
  ...more,
})
/**
 * Sets only the outcome, so the job itself falls back to resting and keeps its own seq of 1; the
 * seq given here belongs to the outcome.
 */
const ended = (token: string, seq = 1) => ({ outcome: { kind: 'ready' as const, token, reason: null, at: 1, seq } })

/**
 * Without a board the presence gets null and knows only the jobs of its own window.
 */
function start(withBoard = true) {
  const clock = createTestClock()
  let snapshot: RosterSnapshot = { rows: [], jobs: [], homeUnread: 0, vuzezName: 'Otto', me: null }
  let tellRoster = () => {}
  let tellBoard: Parameters<VuzezApi['onChanged']>[0] = () => {}
  const board = {
    publish: vi.fn(async () => true),
    open: vi.fn(async () => true),
    state: async () => ({ revision: 0, person: null, jobs: [], ack: {} }),
    onChanged: (heard: typeof tellBoard) => {
      tellBoard = heard
      return () => {}
    },
  }
  // Only these three methods exist, hence the cast: a presence that calls another one of the
  // roster fails here at run time, not in the type check.
  const roster = {
    snapshot: () => snapshot,
    has: (id: string) => snapshot.jobs.some((one) => one.id === id),
    subscribe: (heard: () => void) => {
      tellRoster = heard
      return () => {}
    },
  } as unknown as SessionRoster
  const open = vi.fn()
  const presence = createVuzezPresence({
    ...{ roster, open, openHome: vi.fn(), clock, board: withBoard ? board : null },
  })
  // What start() returns ends the presence, so each test cleans up after itself.
  onTestFinished(presence.start())
  let revision = 0
  return {
    ...{ clock, board, open, presence },
    now: () => presence.status.getState(),
    // Replaces the whole list: a job that isn't passed again is gone from the roster.
    own(...jobs: VuzezJob[]) {
      snapshot = { ...snapshot, jobs }
      tellRoster()
    },
    // Each call counts the revision up from the 0 that state() answers, so it is newer than all
    // before.
    others: (jobs: VuzezJob[], ack: Record<string, string> = {}, person: string | null = null) =>
      tellBoard({ revision: ++revision, person, jobs, ack }),
  }
}

test('what ends before the person’s eyes is celebrated for a moment, and once', async () => {
  const { own, now, clock, presence } = start(false)
  presence.setPlace({ inView: 'a' })
  own(job('a', { state: 'running' }))
  await clock.advance(5000)
  own(job('a', ended('t1')))
  // Long enough for the change from running to ended to get through the debounce, short enough to
  // find the celebration still on.
  await clock.advance(450)
  expect([now().state, now().act]).toEqual(['ready', 'done'])
  await clock.advance(3000)
  expect([now().state, now().endings]).toEqual(['resting', []])
})

test('the first ending after somebody has signed in is celebrated too', async () => {
  const { own, now, clock, presence } = start(false)
  own(job('a', { state: 'running' }))
  // Person and view change together while the job runs, and this mustn't use up the celebration of
  // the ending that follows.
  presence.setPlace({ inView: 'a', person: 'ben' })
  await clock.advance(5000)
  own(job('a', ended('t1')))
  await clock.advance(450)
  expect(now().act).toBe('done')
})

test('nobody is told of what changes nothing in the Vuzez', async () => {
  const { own, others, now, clock, presence } = start()
  own(job('a', { state: 'running' }))
  await clock.advance(5000)
  const before = now()
  own(job('a', { state: 'running', seq: 2 }))
  others([job('a', { state: 'running', seq: 2 })])
  presence.setPlace({ folder: '/work' })
  // Compares the reference, not the content: a new but equal object would fail. Both jobs differ
  // from the first in seq alone.
  expect(now()).toBe(before)
})

test('an ending that was seen in one window is seen in all, until there is another', async () => {
  const { own, others, now, clock } = start()
  own(job('a'))
  own(job('a', ended('t1')))
  await clock.advance(5000)
  expect(now().endings).toEqual([{ id: 'a', kind: 'ready' }])
  // The ack names the token that was seen, not just the conversation. The roster still holds t1,
  // yet its ending goes.
  others([job('a', ended('t1'))], { a: 't1' })
  await clock.advance(5000)
  expect(now().endings).toEqual([])
  // The ack for t1 is still in place, but t2 doesn't match it, so the ending shows again.
  own(job('a', ended('t2', 2)))
  await clock.advance(5000)
  expect(now().endings).toEqual([{ id: 'a', kind: 'ready' }])
})

test('work in the cloud is only for the person whose it is', async () => {
  const { others, now, clock, presence } = start()
  // The board's person is ben while this window has none yet: c is left out, and b, which isn't in
  // the cloud, stays.
  others([job('c', { cloud: true, state: 'running' }), job('b')], {}, 'ben')
  await clock.advance(5000)
  expect([...now().jobIds]).toEqual(['b'])
  presence.setPlace({ person: 'ben' })
  others([job('c', { cloud: true, state: 'running' })], {}, 'ben')
  await clock.advance(5000)
  expect([now().state, ...now().jobIds]).toEqual(['running', 'c'])
})

test('a job opens in the window of its folder, or here when there is none', async () => {
  const { own, presence, board, open } = start()
  presence.setPlace({ folder: '/work' })
  own(job('here', { folder: '/work' }), job('there', { folder: '/other' }))
  presence.openJob('here')
  presence.openJob('there')
  // The board is asked asynchronously, so its call has to be waited for; the job of the window's
  // own folder went to open instead.
  await vi.waitFor(() => expect(board.open).toHaveBeenCalledWith({ id: 'there', folder: '/other' }))
  expect(open.mock.calls).toEqual([['here']])
  // When the board answers false, the job opens here after all.
  board.open.mockResolvedValue(false)
  presence.openJob('there')
  await vi.waitFor(() => expect(open.mock.calls).toEqual([['here'], ['there']]))
})

test('while the Engine is away the Vuzez waits for it', async () => {
  const { now, presence, clock } = start()
  presence.setPlace({ reconnecting: true })
  await clock.advance(5000)
  expect([now().state, now().act, now().caption]).toEqual(['reconnecting', 'still', 'Reconnecting'])
})

test('who looks elsewhere with the window in sight is back soon; who hides it isn’t', async () => {
  const clock = createTestClock()
  const focus = vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  const visible = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('visible')
  onTestFinished(() => void vi.restoreAllMocks())
  const heard: boolean[] = []
  onTestFinished(followAttention(clock, (attentive) => heard.push(attentive)))
  focus.mockReturnValue(false)
  dispatchEvent(new Event('blur'))
  await clock.advance(2400)
  // The true comes from the start. A blur with the window still visible counts only after 2500 ms:
  // nothing at 2400, false 100 later.
  expect(heard).toEqual([true])
  await clock.advance(100)
  expect(heard).toEqual([true, false])
  focus.mockReturnValue(true)
  dispatchEvent(new Event('focus'))
  // Hiding takes effect at once: the clock isn't advanced before the last false is expected.
  visible.mockReturnValue('hidden')
  document.dispatchEvent(new Event('visibilitychange'))
  expect(heard).toEqual([true, false, true, false])
})
