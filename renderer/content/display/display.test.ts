import { expect, test } from 'vitest'
import { spelledOut } from './unseenMarks.ts'

test.each([
  [`ls${'\u00a0'.repeat(1500)}; rm`, 'ls<U+00A0 ×1,500>; rm'],
  ['ls\u2003 \u00a0\t\u3164;\x1b\r x', 'ls<U+2003 … ×5>;<U+001B … ×2> x'],
  ['e\u00adch\u200do می\u200cخواهم 👩\u200d💻 ❤\ufe0f', 'e<U+00AD>ch<U+200D>o می\u200cخواهم 👩\u200d💻 ❤\ufe0f'],
  ['a\n\n\nb\n\n \r\n\t\n\r\nc', 'a\n\n\nb\n<4 empty lines>\nc'],
])('the command %j hides nothing', (command, shown) => expect(spelledOut(command)).toBe(shown))

test.each([' \u00a0\u200d', ' \t', '\n', '\r', '\u2028', 'é\u200d'])('a megabyte of %j holds nothing up', (piece) => {
  const began = performance.now()
  spelledOut(`${piece.repeat(1_000_000 / piece.length)}x`)
  expect(performance.now() - began).toBeLessThan(3000)
})

test('words may have blanks of their own', () => {
  expect(spelledOut(`Lancer\u00a0: a${'\u00a0'.repeat(9)}b`, true)).toBe('Lancer\u00a0: a<U+00A0 ×9>b')
})
