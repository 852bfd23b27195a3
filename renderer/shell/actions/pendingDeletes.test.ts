/*
 * Checks when a scheduled delete can be taken back, when its row comes back and how finishing
 * early behaves. Each test gets its own store on a test clock, so time moves only through
 * `advance`.
 */
import { expect, it, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createPendingDeletes } from './pendingDeletes.ts'

function setUp() {
  const clock = createTestClock()
  const { pendingDeletes, ...deletes } = createPendingDeletes(clock)
  return { clock, ...deletes, pending: () => [...pendingDeletes.getState()] }
}

it('can be taken back until the last moment, by whoever asked last', async () => {
  const { clock, scheduleDelete, pending } = setUp()
  const run = vi.fn(async () => {})
  const first = scheduleDelete('a', run)
  // The second request restarts the wait. At 8900 ms in all the first would long have run, the
  // second has waited only 5900.
  await clock.advance(3000)
  const second = scheduleDelete('a', run)
  await clock.advance(5900)
  expect([first(), pending(), second(), pending()]).toEqual([false, ['a'], true, []])
  await clock.advance(10_000)
  expect(run).not.toHaveBeenCalled()
})

it('keeps the row away until the delete has ended, however it ends', async () => {
  const { clock, scheduleDelete, pending } = setUp()
  let fail = () => {}
  const cancel = scheduleDelete('a', () => new Promise((_done, failed) => (fail = failed)))
  await clock.advance(6000)
  expect([cancel(), pending()]).toEqual([false, ['a']])
  // A failed delete also frees the row; advancing by 0 lets the promise callbacks run.
  fail()
  await clock.advance(0)
  expect(pending()).toEqual([])
})

it('doesn’t wait any longer when the page ends, nor for ever', async () => {
  const { clock, scheduleDelete, finishDeletes, pending } = setUp()
  const run = vi.fn(async () => {})
  const cancel = scheduleDelete('a', run)
  await finishDeletes()
  expect([cancel(), pending()]).toEqual([false, []])
  scheduleDelete('b', () => new Promise(() => {}))
  const finished = vi.fn()
  void finishDeletes().then(finished)
  // Delete 'b' never ends, so finishing gives up after two seconds and 'b' stays pending.
  await clock.advance(2000)
  expect([run.mock.calls.length, finished.mock.calls.length, pending()]).toEqual([1, 1, ['b']])
})
