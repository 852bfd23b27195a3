/*
 * Takes a small cache past both of its limits.
 */
import { expect, test } from 'vitest'
import { createRecent } from './recent.ts'

test('what was used longest ago goes first, by count and by length', () => {
  const recent = createRecent<number>(2, 6)
  recent.set('a', 1)
  recent.set('b', 2)
  recent.get('a')
  recent.set('c', 3)
  expect(['a', 'b', 'c'].map(recent.get)).toEqual([1, undefined, 3])
  // Its 15 characters exceed the limit of six, yet the newest entry is never forgotten.
  recent.set('longer than all', 4)
  expect(['a', 'c', 'longer than all'].map(recent.get)).toEqual([undefined, undefined, 4])
})
