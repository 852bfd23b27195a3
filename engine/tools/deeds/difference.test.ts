/*
 * Checks the line comparison by its results. One fixed example pins the exact text of a diff,
 * while random and long inputs are checked by applying the diff to the old lines and expecting the
 * new ones. For the small random inputs, a plain table also tells how many lines could be kept at
 * best, so the counts of added and removed lines must be the smallest possible.
 */
import { expect, it } from 'vitest'
import { difference } from './difference.ts'

const textOf = (lines: readonly string[]) => lines.map((line) => `${line}\n`).join('')

it('shows two changed lines far apart as such, each with what stands around it', () => {
  const lines = Array.from({ length: 300 }, (_, at) => `line ${at + 1}`)
  const changed = lines.with(9, 'ten').toSpliced(289, 1)
  expect(difference('a.txt', textOf(lines), textOf(changed))).toEqual({
    ...{ added: 1, removed: 2 },
    diff: `--- a/a.txt
+++ b/a.txt
@@ -7,7 +7,7 @@
 line 7
 line 8
 line 9
-line 10
+ten
 line 11
 line 12
 line 13
@@ -287,7 +287,6 @@
 line 287
 line 288
 line 289
-line 290
 line 291
 line 292
 line 293
`,
  })
})

/** What a text becomes by a patch of it. Fails where the patch tells of other lines than it has. */
function patched(lines: readonly string[], diff: string) {
  const made: string[] = []
  let at = 0
  // Leaves out the two header lines and the empty piece after the last line break. An empty diff
  // leaves nothing to go through, so the old lines come back unchanged.
  for (const line of diff.split('\n').slice(2, -1)) {
    const [, start, count] = /^@@ -(\d+),(\d+) /.exec(line) ?? []
    if (start) {
      // An empty range names the line before it, so "-0,0" gives 0, while "-7,7" begins at index
      // 6.
      const next = Number(start) - (count === '0' ? 0 : 1)
      made.push(...lines.slice(at, next))
      at = next
      continue
    }
    if (line[0] !== '+') expect(lines[at++]).toBe(line.slice(1))
    if (line[0] !== '-') made.push(line.slice(1))
  }
  return [...made, ...lines.slice(at)]
}

/** How many lines two texts can keep, found in the slowest way. */
function mostKept(one: readonly string[], other: readonly string[]) {
  const table = Array.from({ length: one.length + 1 }, () => new Array<number>(other.length + 1).fill(0))
  for (const [x, line] of one.entries()) {
    for (const [y, same] of other.entries()) {
      table[x + 1]![y + 1] = line === same ? table[x]![y]! + 1 : Math.max(table[x]![y + 1]!, table[x + 1]![y]!)
    }
  }
  return table.at(-1)!.at(-1)!
}

it('tells exactly what has changed, with no line more than it takes', () => {
  let state = 7
  const chance = (most: number) => {
    // The mask keeps the state from going negative, which would make a negative index. The fixed
    // seed repeats the same cases in each run.
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff
    return (state >> 8) % most
  }
  for (let times = 0; times < 300; times++) {
    const [one, other] = [1, 2].map(() => Array.from({ length: chance(30) }, () => 'abcdef'[chance(6)]!))
    const { diff, added, removed } = difference('a', textOf(one!), textOf(other!))
    expect(patched(one!, diff)).toEqual(other)
    const kept = mostKept(one!, other!)
    expect([added, removed]).toEqual([other!.length - kept, one!.length - kept])
  }
})

it('compares also long texts that have little in common', () => {
  // Both texts have "0" at every 89th line and share no other value.
  const lines = (by: number) => Array.from({ length: 5000 }, (_, at) => String((at * at * by) % 89))
  const { diff } = difference('a', textOf(lines(3)), textOf(lines(5)))
  expect(patched(lines(3), diff)).toEqual(lines(5))
})
