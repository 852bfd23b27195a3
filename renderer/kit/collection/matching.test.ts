/*
 * Checks filtering, scoring, item keys, lookup in nested pages and the joining of labels, mostly
 * by tables of cases. Collections for the filter cases are written as short strings: `list` turns
 * such a string into items, and `written` turns the result back, so that order, groups and
 * separators are compared as one text.
 */
import { describe, expect, it } from 'vitest'
import {
  type CollectionItem,
  collectShortcuts,
  findCollectionItem,
  flattenCollection,
  itemKeyOf,
  itemsAtPath,
} from './items.ts'
import {
  type CollectionFilter,
  filterCollection,
  fuzzyScore,
  fuzzyTextScore,
  matchScore,
  parseFilterOption,
} from './matching.ts'
import { formatValueLabels } from './valueLabels.ts'

const separator = { type: 'separator' } as const

/** "a (b c) | d" is a row, a group of two, a separator and a row. */
function list(text: string): CollectionItem[] {
  // The bracket alternative stands first, so that "(b c)" is taken whole before `\S+` could split
  // it at the space. `group` is undefined for a bare word.
  return [...text.matchAll(/\(([^)]*)\)|\S+/g)].map(([word, group]) =>
    group === undefined
      ? word === '|'
        ? separator
        : word
      : { type: 'group', label: 'Group', items: group.split(' ').filter(Boolean) },
  )
}

const written = (items: readonly CollectionItem[]): string =>
  items
    .map((item) => {
      if (typeof item === 'string') return item
      return item.type === 'separator' ? '|' : item.type === 'group' ? `(${written(item.items)})` : item.label
    })
    .join(' ')

describe('a query leaves', () => {
  it.each<[string, string, CollectionFilter, string]>([
    ['| alpha | | beta |', 'l', 'contains', 'alpha'],
    ['| alpha | | beta |', 't', 'contains', 'beta'],
    ['| alpha | | beta |', 'a', 'contains', 'alpha | beta'],
    ['one (two three) | (four) five', 'o', 'contains', 'one (two) | (four)'],
    ['École eclat', 'ÉCO', 'contains', 'École'],
    ['beta alpha-beta', 'b', 'startsWith', 'beta'],
    ['bd | ab', 'b', fuzzyScore, 'bd | ab'],
    ['ab | bd', 'b', fuzzyScore, 'bd ab'],
    ['x-1 (ax xa x) x-2', 'x', fuzzyScore, '(x xa ax) x-1 x-2'],
    ['a b', 'q', () => true, 'a b'],
    ['a b', 'q', ({ label }) => (label === 'a' ? -1 : 0.5), 'b'],
  ])('of "%s" for "%s"', (items, query, filter, expected) => {
    // Only function filters rank here. For "b", "bd" scores 0.9 + 0.045 and "ab" 0.6 + 0.045, so
    // "ab | bd" is reordered and loses its separator, while "bd | ab" keeps its order and with it
    // the separator.
    const rank = typeof filter === 'function'
    expect(written(filterCollection(list(items), query, filter, { rank }))).toBe(expected)
  })

  it('the very same list when it is blank', () => {
    const items = list('| a (b) |')
    // `toBe` and not `toEqual`: callers may compare by identity to learn that nothing was
    // filtered.
    expect(filterCollection(items, '  ', 'contains')).toBe(items)
    expect(filterCollection(items, 'a', false)).toBe(items)
  })
})

// The sums follow the tiers of `fuzzyTextScore`: "docs" gives 0.9 + 0.09 * 3 / 4 = 0.9675. In
// "undocked doc" the hit inside the first word is passed over for the later word start.
it.each([
  ['doc', 'doc', 1],
  ['docs', 'doc', 0.9675],
  ['my docs', 'doc', 0.75 + (0.09 * 3) / 7],
  ['undocked', 'doc', 0.6 + (0.09 * 3) / 8],
  ['undocked doc', 'doc', 0.75 + (0.09 * 3) / 12],
  ['diff of cache', 'doc', 0.3],
  ['a-b', 'ab', 0.3],
  ['a-b', 'a b', 0.3],
  ['bed', 'doc', 0],
  ['anything', '', 1],
])('"%s" for "%s" scores %s', (text, query, score) => {
  expect(fuzzyTextScore(text, query)).toBeCloseTo(score, 10)
})

it('a keyword finds a row, just below the same word as label', () => {
  const item = { value: 1, label: 'Theme', keywords: ['dark'] }
  expect([fuzzyScore(item, 'dark'), matchScore(item, 'ark', 'contains'), matchScore(item, 'x', 'contains')]).toEqual([
    0.95, 1, 0,
  ])
})

it.each([
  [null, undefined],
  ['false', false],
  ['startsWith', 'startsWith'],
  ['other', 'contains'],
])('the filter "%s" is %s', (text, filter) => {
  expect(parseFilterOption(['contains', 'startsWith'], 'contains')(text)).toBe(filter)
})

// A `value` of 0 counts, one of null falls through to `id`, and an object as `value` is turned
// into text without a look at its own `id`.
it.each([
  [null, ''],
  ['a', 'a'],
  [7, '7'],
  [{ id: 7 }, '7'],
  [{ value: 0, id: 7 }, '0'],
  [{ value: null, id: 7 }, '7'],
  [{ value: { id: 7 } }, '[object Object]'],
])('the key of %o is "%s"', (value, key) => {
  expect(itemKeyOf(value)).toBe(key)
})

/**
 * "deep" is there twice, inside the page of "off" and at the top level, and "off" is disabled
 * within a group that has no id.
 */
const pages: CollectionItem[] = [
  { value: 'theme', label: 'Theme', shortcut: 'mod+t', items: [{ value: 'dark', label: 'Dark', shortcut: 'mod+d' }] },
  { type: 'group', items: [{ value: 'off', label: 'Off', shortcut: 'mod+o', disabled: true, items: ['deep'] }] },
  separator,
  'deep',
]

it('rows are found through groups and pages', () => {
  expect(itemsAtPath(pages, ['off'])).toEqual(['deep'])
  expect(itemsAtPath(pages, ['theme', 'dark'])).toBe(undefined)
  expect(findCollectionItem(pages, 'dark')?.label).toBe('Dark')
  expect(collectShortcuts(pages).map(({ value }) => value)).toEqual(['theme', 'dark'])
  // Pages below a row are not flattened: "dark" is missing, and "deep" is the one of the top
  // level.
  expect(flattenCollection(pages, itemKeyOf).map(({ key, group, disabled }) => [key, group, disabled])).toEqual([
    ['theme', undefined, false],
    ['off', 'group-1', true],
    ['deep', undefined, false],
  ])
})

it.each([
  [undefined, 'A, B, C'],
  [3, 'A, B, and C'],
  [2, 'A, B, and 1 more'],
  [1, 'A and 2 more'],
])('three labels, %s of them named: %s', (maxLabels, text) => {
  document.documentElement.lang = 'en'
  expect(formatValueLabels(['A', 'B', 'C'], { maxLabels })).toBe(text)
})
