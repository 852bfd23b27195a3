/*
 * Checks how patches become numbered rows. Each row case builds a document from patch text or file
 * text, runs it through diffRows and flattens the result with written, so that type, both numbers,
 * text and heading compare as one string. The table at the end tests sharedEnds on plain strings.
 */
import { describe, expect, test } from 'vitest'
import {
  diffDocumentFromPatches,
  newFileDiffDocument,
  wholeFileDiffDocument,
} from '#renderer/foundation/workspace/diffDocument.ts'
import { sharedEnds } from './changedWords.ts'
import { type DiffRow, diffRows, withoutSpaceChanges } from './rows.ts'

/** A row as "type original/modified text", with the heading before it. */
const written = (rows: readonly DiffRow[]) =>
  rows.map(({ type, original, modified, text, heading }) =>
    [heading && `(${heading})`, `${type}${original ?? ''}/${modified ?? ''}`, text].filter(Boolean).join(' '),
  )

const middle = ['@@ -2,3 +2,3 @@ fn', ' b', '-c', '+C', ' d'].join('\n')
const end = ['@@ -8,2 +8,1 @@', ' h', '-i'].join('\n')

describe('rows', () => {
  test('hunks follow each other, and nothing stands for what lies between', () => {
    expect(written(diffRows(diffDocumentFromPatches([`${middle}\n${end}`])))).toEqual([
      ...['(fn)  1/1 b', '-2/ c', '+/2 C', ' 3/3 d'],
      ...[' 5/5 h', '-6/ i'],
    ])
  })

  test('a whole file has the removed lines where they were, also those that nothing has come for', () => {
    const current = 'a\nb\nC\nd\ne'
    // A hunk without new lines names the line it follows, so +4,0 puts x and y after d, and e
    // becomes 7/5.
    const patch = `${middle}\n@@ -5,2 +4,0 @@\n-x\n-y`
    expect(written(diffRows(wholeFileDiffDocument(patch, current)!))).toEqual([
      ...[' 1/1 a', '(fn)  2/2 b', '-3/ c', '+/3 C', ' 4/4 d'],
      ...['-5/ x', '-6/ y', ' 7/5 e'],
    ])
  })

  test('a new file is all new, a deleted one all old', () => {
    expect(written(diffRows(newFileDiffDocument('a\nb\n')))).toEqual(['+/1 a', '+/2 b'])
    expect(written(diffRows(diffDocumentFromPatches(['@@ -1,2 +0,0 @@\n-a\n-b'])))).toEqual(['-1/ a', '-2/ b'])
  })

  test('what differs in white space alone is no change', () => {
    // The removed a pairs with the second added line, so new, which was passed over, comes out
    // first. b and b c differ inside and stay changed.
    const patch = ['@@ -1,3 +1,4 @@', '-a', '-b', '+new', '+  a', '+b c', ' d'].join('\n')
    expect(written(withoutSpaceChanges(diffRows(diffDocumentFromPatches([patch]))))).toEqual([
      ...['+/1 new', ' 1/2   a', '-2/ b', '+/3 b c', ' 3/4 d'],
    ])
  })
})

test.each([
  ['  const offset = sent', '  const { offset } = await probe()', '  const ', ''],
  ['if (left === 0) throw', 'if (left === 0 || !net) throw', 'if (left === 0', ') throw'],
  ['counter', 'country', '', ''],
  ['aa', 'a', '', ''],
])('%s and %s share whole words', (a, b, start, end) => {
  // For an end of 0 this slice gives '', where slice(-0) would give the whole string.
  const found = sharedEnds(a, b)
  expect([a.slice(0, found.start), a.slice(a.length - found.end)]).toEqual([start, end])
})
