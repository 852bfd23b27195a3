/*
 * Checks that asking anew outdates the answers begun earlier from the same `latest()`, while
 * another one's stay valid.
 */
import { expect, test } from 'vitest'
import { latest } from './latest.ts'

test('only the last question still counts, and none after the view has gone', () => {
  const begin = latest()
  const [first, second] = [begin(), begin()]
  const other = latest()()
  expect([first(), second(), other()]).toEqual([false, true, true])
  begin()
  expect(second()).toBe(false)
})
