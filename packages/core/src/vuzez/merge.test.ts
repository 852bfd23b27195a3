import { expect, test } from 'vitest'
import { VuzezJob, VuzezBoardPublish } from './job.ts'
import { mergeVuzezJobs } from './merge.ts'

const job = (id: string, seq: number, more: Partial<VuzezJob> = {}): VuzezJob => ({
  ...{ id, cloud: false, home: false, title: '', folder: null, state: 'resting', act: 'rest', kind: null, agents: 0 },
  ...{ spans: [], failed: null, need: null, outcome: null, seq, live: true },
  ...more,
})
const ended = (seq: number) => ({ kind: 'ready' as const, token: `t${seq}`, reason: null, at: null, seq })
const waits = (what: string, since: number | null, approvalId: string | null = null) => ({
  ...{ what, approvalId, questionId: null, agentKey: null, since },
})

/** Each list is one window's, in the order in which they came. */
const merge = (...windows: VuzezJob[][]) => mergeVuzezJobs(windows.map((jobs, at) => ({ jobs, at })))
const titles = (...windows: VuzezJob[][]) => merge(...windows).map(({ title }) => title)

test('who follows live, has read further, spoke last', () => {
  const live = job('a', 1, { title: 'live' })
  const further = job('a', 9, { title: 'further', live: false })
  expect(titles([further], [live])).toEqual(['live'])
  expect(titles([further], [{ ...further, title: 'later' }])).toEqual(['later'])
  expect(titles([{ ...live, seq: 2, title: 'two' }], [live])).toEqual(['two'])
})

test('conversations come by id, and unchanged ones as they were', () => {
  const [b, a, Z] = [job('b', 1), job('a', 1), job('Z', 1)]
  const merged = merge([b], [a, Z])
  expect(merged).toEqual([Z, a, b])
  expect(merged[2]).toBe(b)
})

test('an ending counts until somebody saw the conversation go on', () => {
  const over = job('a', 10, { outcome: ended(10), live: false })
  const outcomeBeside = (state: VuzezJob['state'], seq: number) => merge([over], [job('a', seq, { state })])[0]!.outcome
  expect(outcomeBeside('running', 9)).toEqual(ended(10))
  expect(outcomeBeside('running', 10)).toEqual(ended(10))
  expect(outcomeBeside('running', 12)).toBe(null)
  expect(outcomeBeside('needs_you', 12)).toBe(null)
  expect(outcomeBeside('offline', 12)).toEqual(ended(10))
  // The later of two endings, whoever knows it.
  expect(merge([over], [job('a', 3, { outcome: ended(3) })])[0]!.outcome).toEqual(ended(10))
})

test('a need is as old as the first window that saw it', () => {
  const needing = (seq: number, need: VuzezJob['need']) => job('a', seq, { state: 'needs_you', need })
  const since = (...needs: VuzezJob['need'][]) =>
    merge(...needs.map((need, at) => [needing(9 - at, need)]))[0]!.need!.since
  expect(since(waits('x', 100), waits('x', 50), waits('y', 10))).toBe(50)
  expect(since(waits('x', 100, 'ap'), waits('other words', 50, 'ap'), waits('x', 10))).toBe(50)
  expect(since(waits('x', null), waits('x', null), null)).toBe(null)
})

test('a window publishes at most 128 jobs', () => {
  const board = (jobs: number) => ({
    ...{ person: null, incarnation: null, viewing: null },
    jobs: Array.from({ length: jobs }, (_, at) => job(`${at}`, 0)),
  })
  expect(VuzezBoardPublish.safeParse(board(128)).success).toBe(true)
  expect(VuzezBoardPublish.safeParse(board(129)).success).toBe(false)
  expect(VuzezJob.safeParse({ ...job('a', 0), note: 'x' }).success).toBe(false)
})
