/*
 * Checks the composing of patches and the documents made from them in two ways. Random edits build
 * chains of patches, whose composition must lead from the last text back to the first. Cases
 * written by hand then fix the exact output, the line numbers and the input that has to be
 * refused. `patchOf` and `numbers` serve the random part only.
 */
import { describe, expect, it } from 'vitest'
import { composePatches } from './composePatches.ts'
import { diffDocumentFromPatches, newFileDiffDocument, wholeFileDiffDocument } from './diffDocument.ts'
import { firstChangedLine, parseUnifiedHunks } from './hunks.ts'

/** A patch that says in one hunk what has changed between two texts, with as many lines around it. */
function patchOf(old: string[], now: string[], around: number): string {
  let start = 0
  while (start < old.length && start < now.length && old[start] === now[start]) start++
  let end = 0
  // Keeps the common end from overlapping the common beginning. From `a, a` to `a` the beginning
  // takes one line and `most` is 0; otherwise the same `a` would count twice.
  const most = Math.min(old.length, now.length) - start
  while (end < most && old.at(-1 - end) === now.at(-1 - end)) end++
  const before = old.slice(Math.max(0, start - around), start)
  const after = old.slice(old.length - end, old.length - end + around)
  const [gone, come] = [old.slice(start, old.length - end), now.slice(start, now.length - end)]
  // Line numbers start at 1, so 1 is added, but a side without lines names the line before it.
  // With `start` 2, one line before, one changed and one after, it gives `2,3`; an empty text
  // gives `0,0`.
  const range = (changed: string[]) => {
    const count = before.length + changed.length + after.length
    return `${start - before.length + (count > 0 ? 1 : 0)},${count}`
  }
  return [
    `@@ -${range(gone)} +${range(come)} @@`,
    ...[...before.map((line) => ` ${line}`), ...gone.map((line) => `-${line}`)],
    ...[...come.map((line) => `+${line}`), ...after.map((line) => ` ${line}`)],
  ].join('\n')
}

/** Numbers that look random and are the same each time. */
function numbers(seed: number) {
  // The seed must not be 0, or each number would be 0. The product stays far below 2^53, so the
  // arithmetic is exact.
  let state = seed
  return (below: number) => {
    state = (state * 48_271) % 2_147_483_647
    return state % below
  }
}

it('makes one patch of many that leads back from the last text to the first', () => {
  for (let seed = 1; seed <= 400; seed++) {
    const pick = numbers(seed)
    // Few different lines, so that many are alike, and some empty.
    const line = () => ['', 'a', 'b', '}', `${pick(9)}`][pick(5)]!
    const first = Array.from({ length: pick(30) + 1 }, line)
    let now = first
    const patches: string[] = []
    // The limit is drawn anew on each round, also after a `continue`; the chain ends up with one
    // to five patches.
    while (patches.length < 1 + pick(5)) {
      const next = now.toSpliced(pick(now.length + 1), pick(4), ...Array.from({ length: pick(4) }, line))
      // Neither an emptied file nor an edit that changes nothing is used as a step.
      if (next.length === 0 || next.join('\n') === now.join('\n')) continue
      // The line numbers are those of the text that the patch before has left, not of the first
      // one.
      patches.push(patchOf(now, next, 1 + pick(3)))
      now = next
    }
    const composed = composePatches(patches)
    expect(composed, `seed ${seed}`).not.toBeNull()
    const whole = wholeFileDiffDocument(composed!.patch, now.join('\n'))
    expect(whole?.original, `seed ${seed}`).toBe(first.join('\n'))
    // The counts are checked on their own, because the patch could be right while they are wrong.
    expect(now.length - first.length, `seed ${seed}`).toBe(composed!.added - composed!.removed)
  }
})

describe('composing', () => {
  const open = '\\ No newline at end of file'
  const newFile = '@@ -0,0 +1,2 @@\n+a\n+b'
  // Null means refused, while an empty patch means that the changes cancel out; `??` keeps the two
  // apart. `-0,0` makes the file known as a whole, so wrong words and missing lines can be noticed
  // in it.
  it.each([
    ['a line that comes and goes', ['@@ -1 +1,2 @@\n a\n+x', '@@ -1,2 +1 @@\n a\n-x'], ''],
    ['a new file that is changed', [newFile, '@@ -1,2 +1,2 @@\n a\n-b\n+c'], '@@ -0,0 +1,2 @@\n+a\n+c'],
    ['other words than were written', [newFile, '@@ -1,2 +1,1 @@\n a\n-c'], null],
    ['more lines than there are', [newFile, '@@ -4 +4 @@\n-a\n+c'], null],
    [
      'a line feed at the end, given back in the end',
      [`@@ -1 +1 @@\n-a\n${open}\n+b\n${open}`, `@@ -1 +1 @@\n-b\n${open}\n+a`],
      `@@ -1,1 +1,1 @@\n-a\n${open}\n+a`,
    ],
    ['no patch at all', [newFile, ''], null],
    [
      'places that are far apart',
      ['@@ -1,2 +1,2 @@\n-a\n+b\n x', '@@ -50,2 +50,1 @@\n y\n-z'],
      '@@ -1,2 +1,2 @@\n-a\n+b\n x\n@@ -50,2 +50,1 @@\n y\n-z',
    ],
  ])('%s', (_, patches, patch) => expect(composePatches(patches)?.patch ?? null).toBe(patch))
})

it('shows hunks one below the other, each line with its own number', () => {
  const patch =
    'diff --git a/f b/f\n--- a/f\n+++ b/f\n@@ -3,2 +3 @@ head\n a\n-b\n\\ No newline\n@@ -9 +8,2 @@\n-c\n+d\n+\n'
  // An empty row without a number parts the two hunks, on both sides. `modifiedLine` counts rows
  // of the shown text, so the second hunk is at 3 although its line is number 8 in the file.
  expect(diffDocumentFromPatches([patch])).toEqual({
    original: 'a\nb\n\nc',
    modified: 'a\n\nd\n',
    originalNumbers: [3, 4, null, 9],
    modifiedNumbers: [3, null, 8, 9],
    hunks: [
      { modifiedLine: 1, patch: '@@ -3,2 +3 @@ head\n a\n-b\n\\ No newline at end of file' },
      { modifiedLine: 3, patch: '@@ -9 +8,2 @@\n-c\n+d\n+' },
    ],
  })
})

it('refuses a patch that doesn’t lead to the text, and puts back what was only removed', () => {
  expect(wholeFileDiffDocument('@@ -1 +1 @@\n-a\n+b', 'c')).toBeNull()
  expect(wholeFileDiffDocument('@@ -3,2 +2,0 @@\n-c\n-d', 'a\nb\ne')?.original).toBe('a\nb\nc\nd\ne')
})

it.each([
  ['', '', [1], '@@ -0,0 +1,1 @@\n+'],
  ['a\nb\n', 'a\nb', [1, 2], '@@ -0,0 +1,2 @@\n+a\n+b'],
])('takes all of %j for new', (text, modified, modifiedNumbers, patch) =>
  expect(newFileDiffDocument(text)).toMatchObject({ modified, modifiedNumbers, hunks: [{ modifiedLine: 1, patch }] }),
)

// The lines around a change don't count: `a` and `b` are 4 and 5, so `d` is 6. An emptied file
// gives 1, though its header says 0.
it.each([
  [null, null],
  ['@@ -0,0 +1 @@\n+a', 1],
  ['@@ -4,3 +4,3 @@\n a\n b\n-c\n+d', 6],
  ['@@ -1 +0,0 @@\n-a', 1],
])('opens a file at the first change of %j', (patch, line) => expect(firstChangedLine(patch)).toBe(line))

// The two rows with a single blank are empty lines of the file; the last line feed only ends the
// patch.
it('keeps empty lines of the file, but not what follows the last one', () => {
  expect(parseUnifiedHunks('@@ -1,2 +1,3 @@\n+a\n \n \n')[0]?.lines).toHaveLength(3)
})
