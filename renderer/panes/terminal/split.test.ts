/*
 * Checks the pure functions that decide which tabs show side by side and which half has the focus.
 * The cases start from one shared split and compare whole results, which works because none of the
 * functions changes the split it is given.
 */
import { expect, it } from 'vitest'
import { focusedTab, normalizeSplit, noSplit, replaceTab, selectTab, splitWith, unsplit } from './split.ts'

const both = splitWith(selectTab(noSplit, 'a'), 'b')

it('a tab that is chosen takes the half in which the person is', () => {
  expect(both).toEqual({ primary: 'a', secondary: 'b', side: 'secondary' })
  expect(selectTab(both, 'c')).toEqual({ primary: 'a', secondary: 'c', side: 'secondary' })
  expect(selectTab(both, 'a')).toEqual({ primary: 'a', secondary: 'b', side: 'primary' })
  expect(focusedTab(unsplit(both))).toBe('b')
})

it('what is closed leaves the other half alone', () => {
  expect(replaceTab(both, 'a', null)).toEqual({ ...noSplit, primary: 'b' })
  expect(replaceTab(both, 'b', 'c')).toEqual({ ...both, secondary: 'c' })
  // 'a' is gone from the keys, so 'c', the first key that the other half doesn't hold, takes its
  // place and the side stays.
  expect(normalizeSplit(both, ['b', 'c'])).toEqual({ primary: 'c', secondary: 'b', side: 'secondary' })
  expect(normalizeSplit(both, ['b'])).toEqual({ ...noSplit, primary: 'b' })
  expect(normalizeSplit(both, [])).toEqual(noSplit)
})
