/*
 * Sends short lists of steps, all on the path `a`, through `joinSteps` and compares two strings
 * for each record that is left: its change with ends and counts, and its diff.
 */
import { expect, it } from 'vitest'
import type { ChangedFile } from './records.ts'
import { joinSteps } from './steps.ts'

/** "1>2" is a file that was "1" and is "2" then. */
const step = (way: string, at: number): ChangedFile => {
  const [before = null, after = null] = way.split('>').map((text) => text || null)
  const change = before === null ? 'added' : after === null ? 'deleted' : 'modified'
  // `kept` is the step's index, or null where there was no file before, so it shows whose start a
  // joined record has taken.
  return {
    path: 'a',
    change,
    before,
    after,
    added: 1,
    removed: 0,
    kept: before && at,
    diff: `head\n@@ ${way}\n`,
  } as never
}

// In "1>2 1>3" both begin at 1, so the second replaces the first and 1 line is added, not 2.
it.each([
  ['1>2 2>3', ['modified 1>3, 2 added, kept as 0', 'head\n@@ 1>2\n@@ 2>3\n']],
  ['1>2 1>3', ['modified 1>3, 1 added, kept as 0', 'head\n@@ 1>3\n']],
  ['>1 1>2', ['added >2, 2 added, kept as null', 'head\n@@ >1\n@@ 1>2\n']],
  ['1> >2', ['modified 1>2, 2 added, kept as 0', 'head\n@@ 1>\n@@ >2\n']],
  ['>1 1>', []],
  [
    '1>2 3>4',
    ['modified 1>2, 1 added, kept as 0', 'head\n@@ 1>2\n', 'modified 3>4, 1 added, kept as 1', 'head\n@@ 3>4\n'],
  ],
])('%s', (ways, expected) => {
  const joined = joinSteps(ways.split(' ').map(step))
  const told = joined.flatMap(({ change, before, after, added, kept, diff }) => [
    `${change} ${before ?? ''}>${after ?? ''}, ${added} added, kept as ${kept}`,
    diff,
  ])
  expect(told).toEqual(expected)
})
