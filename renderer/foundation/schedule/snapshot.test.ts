/*
 * Runs the client and the snapshot loader against a fake host, with answers chosen by path or one
 * refusal for every request. It checks how runs and check-ins are joined with their tasks, what is
 * left out, and which failures count as passing. It also checks what is sent for a new or changed
 * routine. Marks of done tasks go to local storage, so each test has to start with that empty.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createAutomation, markTaskDone, readDoneTasks, updateAutomation } from './client.ts'
import { loadRoutines } from './snapshot.ts'

// Without this, the tasks marked as done and the fixed clock of one test would reach the next.
afterEach(() => {
  localStorage.clear()
  vi.useRealTimers()
})

/**
 * The task id is derived from the run's id, so `run('soon')` belongs to the task 't-soon' below.
 */
const run = (id: string, more = {}) => ({ id, automation_id: id, status: 'running', task_id: `t-${id}`, ...more })

test('what runs, waits and has ended is put together from what the Engine knows', async () => {
  // Check-ins that have ended are shown for a day, so with this clock the limit lies at noon on
  // March 1.
  vi.useFakeTimers({ now: Date.parse('2026-03-02T12:00:00Z') })
  // The keys must match the path with its query as it is sent, including the limit of 50.
  const answers: Record<string, unknown> = {
    '/v1/automations': [
      { id: 'paused', status: 'paused', next_run_at: null },
      { id: 'later', next_run_at: '2026-03-04', latest_run: run('later') },
      { id: 'soon', next_run_at: '2026-03-03', latest_run: run('soon') },
    ],
    '/v1/automations/missed': [
      { automation_id: 'b', owed: { due_at: '2026-03-02' } },
      { automation_id: 'a', owed: { due_at: '2026-03-01' } },
      { automation_id: 'c' },
    ],
    '/v1/triggers?limit=50': [
      { trigger_id: 'old', status: 'fired', fire_at: '2026-03-01T10:00:00Z' },
      { trigger_id: 'failed', status: 'failed', fire_at: '2026-03-01T13:00:00Z' },
      { trigger_id: 'fired', status: 'fired', fire_at: '2026-03-02T11:00:00Z', task_id: 't-soon' },
      { trigger_id: 'overdue', status: 'pending', fire_at: '2026-02-01T10:00:00Z' },
    ],
    '/v1/tasks?limit=50': {
      tasks: [
        { id: 't-soon', status: 'failed', thread_id: 'x', error: 'No' },
        { id: 't-later', status: 'running' },
        { id: 'done', status: 'completed' },
      ],
    },
  }
  // Has to come before loading, as the marks are read then.
  markTaskDone('done', true)
  const { host } = createFakeHost(({ path }) => ok(answers[path]))
  const { routines, missed, checkIns, tasks } = await loadRoutines(host, '/work')
  expect(routines.map(({ id, run }) => [id, run?.status, run?.thread_id, run?.error])).toEqual([
    ['soon', 'failed', 'x', 'No'],
    ['later', 'running', undefined, undefined],
    ['paused', undefined, undefined, undefined],
  ])
  // 'c' owes nothing and is dropped; the others are put in order of their due dates.
  expect(missed.map(({ automation_id }) => automation_id)).toEqual(['a', 'b'])
  // 'old' fired 26 hours ago and is gone, 'failed' is 23 hours old and stays, and 'overdue' stays
  // at any age because it is pending. 'fired' takes the status of its task.
  expect(checkIns.map(({ trigger_id, task_status }) => [trigger_id, task_status])).toEqual([
    ['overdue', undefined],
    ['failed', undefined],
    ['fired', 'failed'],
  ])
  expect(tasks.map(({ id }) => id)).toEqual(['t-soon', 't-later'])
})

test.each([
  [503, true],
  [429, true],
  [404, false],
])('an Engine that answers %i may have them a moment later: %s', async (status, retryable) => {
  // All four requests are refused, but only the answer about the routines decides `available` and
  // `retryable`.
  const { host } = createFakeHost(() => refusal(status))
  expect(await loadRoutines(host, null)).toMatchObject({ available: false, retryable, routines: [] })
})

test('a routine never gets rights, and the Engine’s reason is told unless it is an essay', async () => {
  const fake = createFakeHost(() => refusal(400, 'rule', 'This never comes due.'))
  expect(await createAutomation(fake.host, { name: 'A', prompt: 'b', rrule: 'c' }, 'vl-k')).toBe(
    'This never comes due.',
  )
  // Exactly 200 characters is the shortest reason that is no longer told.
  fake.answers = () => refusal(409, 'stale', 'x'.repeat(200))
  expect(await updateAutomation(fake.host, { id: 'a', revision: 3 }, { destination_thread_id: null })).toBe('')
  // The rights are in the body though the caller gave none.
  expect(fake.sent).toMatchObject([
    { operationKey: 'vl-k', body: { name: 'A', allow_shell: false, trust_mode: false, auto_approve: false } },
    { path: '/v1/automations/a?expected_revision=3', body: { destination_thread_id: null } },
  ])
})

test('of 501 tasks that are done the oldest is forgotten', () => {
  // The loop includes 500 and so marks 501 tasks. New ones go to the front, which leaves '0' last
  // and makes it the one to drop.
  for (let at = 0; at <= 500; at++) markTaskDone(`${at}`, true)
  expect([readDoneTasks().size, readDoneTasks().has('0'), readDoneTasks().has('500')]).toEqual([500, false, true])
})
