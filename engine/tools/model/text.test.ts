import { expect, it } from 'vitest'
import { partOf, replaceIn, withLineEndsOf, withoutMiddle } from './text.ts'

const edit = (old_text: string, new_text: string, everywhere = false) => ({
  ...{ path: 'a.ts', old_text, new_text, everywhere },
})

it.each<[string, string, ReturnType<typeof edit>, string | RegExp]>([
  ['one place', 'a\nb\nc\n', edit('b', 'B'), 'a\nB\nc\n'],
  ['signs that mean something elsewhere', 'x$1\n', edit('$1', "$&$'"), "x$&$'\n"],
  ['a file with other line ends', 'a\r\nb\r\n', edit('a\nb', 'a\nx\nb'), 'a\r\nx\r\nb\r\n'],
  ['every place', 'a b a', edit('a', 'aa', true), 'aa b aa'],
  ['several places', 'a\nb\na\n', edit('a', 'x'), /is in a\.ts 2 times, on lines 1, 3\. Take more lines/],
  ['two that overlap', '},\n{\n},\n{\n},\n', edit('},\n{\n},\n', 'x'), /2 times, on lines 1, 3/],
  ['nothing new', 'a', edit('a', 'a'), /same/],
  ['nowhere', 'a', edit('b', 'c'), /isn’t in a\.ts like this\..* Read the place again/],
  ['other spaces', 'x\n\tif (a) {\n', edit('  if (a) {\n  }', ''), /may mean line 2/],
])('replaces %s, or says how to', (_, file, edit, expected) => {
  if (typeof expected === 'string') expect(replaceIn(file, edit)).toBe(expected)
  else expect(() => replaceIn(file, edit)).toThrow(expected)
})

it('gives whole lines of a text, and how to go on', () => {
  const text = 'one\ntwo\nthree\nfour\n'
  const part = (from: number, count?: number, limit = 100) => partOf(text, { from, count, limit })
  expect(part(1)).toEqual({ text, note: '', upTo: Infinity })
  expect(part(1, undefined, 9)).toEqual({
    text: 'one\ntwo\n',
    note: 'Lines 1 to 2 of 4. Go on with from_line 3.',
    upTo: 2,
  })
  expect(part(3, 5)).toEqual({ text: 'three\nfour\n', note: 'Lines 3 to 4 of 4.', upTo: Infinity })
  expect(part(5)).toEqual({ text: '', note: 'There are only 4 lines.', upTo: 0 })
  expect(part(3, 1, 2)).toMatchObject({ text: 'th', note: expect.stringContaining('from_line 4'), upTo: 0 })
  expect(partOf('', { from: 1, count: undefined, limit: 9 })).toEqual({ text: '', note: '', upTo: Infinity })
})

it('keeps both ends of a long text, at whole lines', () => {
  const text = Array.from({ length: 100 }, (_, n) => `line ${n}`).join('\n')
  expect(withoutMiddle(text, 80, 'more')).toMatch(/^line 0\nline 1\n\n\[more\]\n\n(line 9\d\n)+line 99$/)
  expect(withoutMiddle(text, 1000, 'more')).toBe(text)
  expect(withoutMiddle('x'.repeat(100), 40, 'more')).toBe(`${'x'.repeat(10)}\n\n[more]\n\n${'x'.repeat(30)}`)
})

it('keeps line ends only where all are alike', () => {
  expect([withLineEndsOf('a\r\nb\r\n', 'x\ny'), withLineEndsOf('a\r\nb\n', 'x\ny')]).toEqual(['x\r\ny', 'x\ny'])
})
