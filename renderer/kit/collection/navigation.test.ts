/*
 * Checks the arithmetic of keyboard navigation on plain values, without any elements: which step a
 * key means, where that step lands, which entry Tab reaches, which keys a text field keeps, and
 * how far to scroll. Compact strings describe the entries and the caret, and each test parses them
 * into the objects that the functions take.
 */
import { expect, it } from 'vitest'
import {
  arrowKeyStep,
  fieldUsesKey,
  listNavigationStep,
  nearestScrollOffset,
  type Orientation,
  rovingTabStop,
  sortByReference,
  stepIndex,
} from './navigation.ts'

/** By key: where it leads in text that runs to the right, and to the left. */
const stepsOf = (orientation: Orientation) =>
  ['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Home', 'End', 'a', 'PageDown']
    .map((key) => `${arrowKeyStep(key, orientation) ?? '-'}/${arrowKeyStep(key, orientation, true) ?? '-'}`)
    .join(' ')

it.each<[Orientation, string]>([
  ['vertical', '-1/-1 1/1 -/- -/- first/first last/last -/- -/-'],
  ['horizontal', '-/- -/- -1/1 1/-1 first/first last/last -/- -/-'],
  ['both', '-1/-1 1/1 -1/1 1/-1 first/first last/last -/- -/-'],
])('the keys of a %s list: %s', (orientation, steps) => {
  expect(stepsOf(orientation)).toBe(steps)
})

// A step may be longer than the list: going round from 0 by -10 of 3 must give 2, so adding the
// count once would not do. Without going round, 94 + 10 of 100 stops at 99.
it.each([
  [3, 'first', 10, false, 0],
  [3, 'last', 10, true, 9],
  [9, 1, 10, true, 0],
  [9, 1, 10, false, 9],
  [0, -1, 10, true, 9],
  [0, -10, 3, true, 2],
  [94, 10, 100, true, 4],
  [94, 10, 100, false, 99],
] as const)('from %s by %s of %s, round %s: %s', (index, step, count, loop, expected) => {
  expect(stepIndex(index, step, count, loop)).toBe(expected)
})

// A letter is an entry: upper case can take the focus, "!" is disabled, "*" preferred.
it.each([
  ['A B C', 'b', 'b'],
  ['A b C', 'b', 'a'],
  ['A! B C*', null, 'c'],
  ['A! B C*!', null, 'b'],
  ['a B! C!', 'x', 'b'],
  ['a b', 'a', null],
])('Tab reaches of "%s" with %s: %s', (list, current, expected) => {
  const entries = list.split(' ').map((word) => ({
    key: word[0]!.toLowerCase(),
    focusable: word[0]! < 'a',
    disabled: word.includes('!'),
    preferred: word.includes('*'),
  }))
  // A disabled entry is passed over even when preferred, yet if all focusable ones are disabled
  // the first of them is still reached, as in "a B! C!". Null comes out only where nothing can
  // take the focus.
  expect(rovingTabStop(entries, current)).toBe(expected)
})

// "|" is the caret, or the two ends of a selection.
it.each([
  ['|text', 'ArrowRight Home End'],
  ['te|xt', 'ArrowLeft ArrowRight Home End'],
  ['text|', 'ArrowLeft Home End'],
  ['|text|', 'ArrowLeft ArrowRight Home End'],
  ['||', 'Home End'],
])('a field with "%s" keeps %s', (text, keys) => {
  const [start, end] = [text.indexOf('|'), text.lastIndexOf('|')]
  // The first bar shifts the second by one place, hence `end - 1`: "|text|" has bars at 0 and 5,
  // which gives a selection from 0 to 4 in a text of length 4.
  const field = { start, end: end > start ? end - 1 : start, length: text.replaceAll('|', '').length }
  const kept = (rtl: boolean) =>
    ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'Home', 'End'].filter((key) =>
      fieldUsesKey(key, { ...field, rtl, usesUpDown: false }),
    )
  expect(kept(false).join(' ')).toBe(keys)
  // In text that runs to the left the two arrows swap roles, while Home and End stay. Both sides
  // are sorted because the swap changes the order of the names.
  const mirrored = keys.replace(/Arrow\w+/g, (key) => (key === 'ArrowLeft' ? 'ArrowRight' : 'ArrowLeft'))
  expect(kept(true).toSorted()).toEqual(mirrored.split(' ').toSorted())
})

it('a field that tells nothing of its caret gives up the arrows, a longer one keeps them', () => {
  const field = { start: null, end: null, length: 3, rtl: false, usesUpDown: true }
  expect(['ArrowLeft', 'ArrowRight', 'ArrowUp'].map((key) => fieldUsesKey(key, field))).toEqual([false, false, true])
})

it.each([
  ['ArrowDown', 1],
  ['meta ArrowDown', 'last'],
  ['meta ArrowUp', 'first'],
  ['PageUp', -10],
  ['ctrl n', 1],
  ['ctrl p', -1],
  ['ctrl shift p', undefined],
  ['n', undefined],
])('"%s" on a Mac moves by %s, and elsewhere only without Control', (chord, step) => {
  const names = chord.split(' ')
  const press = {
    key: names.at(-1)!,
    ctrlKey: names.includes('ctrl'),
    metaKey: names.includes('meta'),
    shiftKey: names.includes('shift'),
    altKey: false,
  }
  expect(listNavigationStep(press, true)).toBe(step)
  // The chords with Control count on Apple platforms alone; all others must give the same step on
  // both.
  expect(listNavigationStep(press, false)).toBe(press.ctrlKey ? undefined : step)
})

it.each([
  [0, 'is seen', 100, 50, 0],
  [0, 'is below', 300, 50, 150],
  [400, 'is above', 300, 50, 300],
  [0, 'is below, with margins', 300, 50, 160, 10],
  [400, 'is above, with margins', 5, 50, 0, 10],
])('at %s a row that %s', (scroll, _, start, length, expected, margin = 0) => {
  // The view is 200 long. A row from 300 to 350 needs 350 - 200 = 150, or 160 with a margin of 10;
  // a row at 5 with that margin would need -5 and stops at 0.
  expect(nearestScrollOffset(scroll, 200, start, length, margin, margin)).toBe(expected)
})

it('orders values as they stand in a list, the others behind', () => {
  // Values that the reference lacks keep their own order, x before y, and "b", which only the
  // reference has, is not added.
  expect(sortByReference(['x', 'c', 'y', 'a'], ['a', 'b', 'c'])).toEqual(['a', 'c', 'x', 'y'])
})
