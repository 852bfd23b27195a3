/*
 * Checks the editor's helpers that need no page: telling what kind a file is, keeping its line
 * ends, finding its indentation and comparing two versions. File contents pass through the
 * WorkspaceFileContent schema before fileOf gets them. Expected objects name only the fields that
 * matter to a case, as toMatchObject ignores the others.
 */
import { history, undo } from '@codemirror/commands'
import { EditorState } from '@codemirror/state'
import { expect, it, test } from 'vitest'
import { WorkspaceFileContent } from '#renderer/foundation/state/shared/files.ts'
import { compareLines } from './compareLines.ts'
import { indentOf } from './indent.ts'
import { fileOf } from './kinds.ts'
import { fileText, keepsLineEnds, plainText } from './lineEnds.ts'

/**
 * The fields come last, so a case can replace the version or the cells.
 */
const notebook = (fields: object) => JSON.stringify({ nbformat: 4, cells: [], ...fields })
/**
 * btoa takes each character for one byte and throws for any above \xff.
 */
const base64 = (bytes: string) => ({ content: btoa(bytes), encoding: 'base64' })

test.each([
  ['a picture by another name', 'a.txt', base64('\x89PNG\r\n\x1a\n12345678'), { kind: 'image', mime: 'image/png' }],
  ['a cut picture', 'a.png', { ...base64('\x89PNG12345678'), truncated: true }, { kind: 'image', isTooLarge: true }],
  ['text by the name of a document', 'a.pdf', { content: 'no' }, { kind: 'text', text: 'no' }],
  ['a document', 'a', { content: '%PDF-1.4' }, { kind: 'pdf', content: { encoded: false } }],
  ['a cut document', 'a.PDF', { ...base64('%PDF-1.4 123'), truncated: true }, { kind: 'pdf', content: 'too-large' }],
  ['bytes', 'a.bin', base64('\0\x01\x02\x03\x04\x05\x06\x07\x08\x09\x10\x11'), { kind: 'binary' }],
  ['few bytes', 'a.bin', base64('\xff'), { kind: 'binary' }],
  ['a notebook', 'a.IPYNB', { content: notebook({}) }, { notebook: { kind: 'ready', cells: [] } }],
  ['an old notebook', 'a.ipynb', { content: notebook({ nbformat: 3 }) }, { notebook: { kind: 'invalid' } }],
  ['a broken notebook', 'a.ipynb', { content: '{' }, { notebook: { kind: 'invalid' } }],
])('%s', (_, path, answer, expected) => {
  expect(fileOf(path, WorkspaceFileContent.parse({ path, ...answer }))).toMatchObject(expected)
})

it('shows a notebook’s pictures before its words, and errors by their name', () => {
  // The two parts must be joined and the line break dropped before this is valid base64.
  const data = { 'image/png': ['aGVs\n', 'bG8h'], 'text/plain': 'a plot' }
  // The second output holds a character that base64 doesn't have and no words to fall back on, so
  // it ends as unavailable. The colour codes in the last one are taken out.
  const outputs = [
    { output_type: 'display_data', data },
    { output_type: 'display_data', data: { 'image/png': 'no!' } },
    { output_type: 'error', ename: 'KeyError', evalue: 'low', traceback: [] },
    { output_type: 'stream', text: ['a\n', '\x1b[31mb\x1b[0m'] },
  ]
  const content = notebook({ cells: [{ cell_type: 'code', source: ['x', '=1'], outputs }] })
  const cell = {
    kind: 'code',
    source: 'x=1',
    outputs: [
      { kind: 'image', image: { mime: 'image/png', dataBase64: 'aGVsbG8h' } },
      { kind: 'unavailable' },
      { kind: 'text', text: 'KeyError: low' },
      { kind: 'text', text: 'a\nb' },
    ],
  }
  const file = fileOf('a.ipynb', WorkspaceFileContent.parse({ path: 'a.ipynb', content }))
  expect(file).toMatchObject({ notebook: { cells: [cell] } })
})

it('keeps how each line ends, also through what is deleted and taken back', () => {
  const text = '\uFEFFa\r\nb\nc\r\nd\re'
  let state = EditorState.create({ doc: plainText(text), extensions: [history(), keepsLineEnds(text)] })
  expect(fileText(state)).toBe(text)
  // Position 1 is right behind the a, as the mark isn't part of the document. The new break gets
  // \r\n, and the others keep their own ends.
  state = state.update({ changes: { from: 1, insert: '\n' } }).state
  expect(fileText(state)).toBe('\uFEFFa\r\n\r\nb\nc\r\nd\re')
  state = state.update({ changes: { from: 0, to: state.doc.length, insert: 'x\ny' } }).state
  expect(fileText(state)).toBe('\uFEFFx\r\ny')
  // Two rounds, one for each character of the string, are enough for the two changes above. The
  // ends of the deleted breaks must come back too, even the lone \r.
  for (const _ of 'xy') undo({ state, dispatch: (taken) => (state = taken.state) })
  expect(fileText(state)).toBe(text)
})

// In the first text the width goes 0, 2, 2, 4, so a step of 2 counts twice. In the second the
// lines with stars are skipped, which leaves 0, 4, 8. Two lines with tabs outweigh no steps of
// blanks, and a text without any indentation falls back to 2.
test.each([
  ['a\n  b\n  c\n    d', 'spaces 2'],
  ['/**\n * a\n */\n    b\n        c', 'spaces 4'],
  ['a {\n\tb\n\t\tc\n}', 'tabs 4'],
  ['a', 'spaces 2'],
])('%j is indented by %s', (text, expected) => {
  const { kind, size } = indentOf(text)
  expect(`${kind} ${size}`).toBe(expected)
})

// The slash marks a row with equal lines left out above it. Two lines are kept around each change,
// so 3 and 4 follow the first, 8 and 9 lead to the second, and 5 to 7 are missing.
test.each([
  ['1\n2\n3\n4\n5\n6\n7\n8\n9', '1\nx\n3\n4\n5\n6\n7\n8\n9\n10', '=1 -2 +x =3 =4 /=8 =9 +10'],
  ['a\nb\nc', 'a', '=a -b -c'],
])('%j beside %j', (before, after, expected) => {
  const signs = { same: '=', remove: '-', add: '+' }
  const { rows, isCut } = compareLines(before, after)
  const shown = rows.map(({ kind, text, isApart }) => `${isApart ? '/' : ''}${signs[kind]}${text}`)
  expect([shown.join(' '), isCut]).toEqual([expected, false])
})

it('says that a comparison goes on', () => {
  const before = Array.from({ length: 900 }, (_, at) => `${at}`)
  // Every third line changes, so three lines would give four rows: one removed, one added and two
  // equal. That would make 1200 rows for 900 lines, far more than the 400 that are kept.
  const after = before.map((text, at) => (at % 3 === 0 ? `${text}!` : text))
  expect(compareLines(before.join('\n'), after.join('\n'))).toMatchObject({ rows: { length: 400 }, isCut: true })
})
