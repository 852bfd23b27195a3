import { expect, it, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createPendingDeletes } from './pendingDeletes.ts'

function setUp() {
  const clock = createTestClock()
  const { pendingDeletes, scheduleDelete } = createPendingDeletes(clock)
  return { clock, scheduleDelete, pending: () => [...pendingDeletes.getState()] }
}

it('can be taken back until the last moment, by whoever asked last', async () => {
  const { clock, scheduleDelete, pending } = setUp()
  const run = vi.fn(async () => {})
  const first = scheduleDelete('a', run)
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
  fail()
  await clock.advance(0)
  expect(pending()).toEqual([])
})
