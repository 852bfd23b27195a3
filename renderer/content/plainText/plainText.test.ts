/*
 * Checks plain text against Markdown all the way through, from rendering to the joining of blocks.
 */
import { expect, test } from 'vitest'
import { plainText } from './plainText.ts'

// The cases include code whose first line is indented, a list that starts at 3, and a `br` that
// becomes a blank inside a cell.
test.for([
  [
    '# Title\n\nSome **bold** and _slanted_ [words](https://a.example).',
    'Title\n\nSome bold and slanted words (https://a.example/).',
  ],
  ['Set `my_var`, then snake_case > 2 * x # so', 'Set my_var, then snake_case > 2 * x # so'],
  ['> Run:\n\n```sh\n  cat a > b\n\nrm -r build_*\n```', 'Run:\n\n  cat a > b\n\nrm -r build_*'],
  ['3. one\n   - inner\n4. two', '3. one\n   - inner\n4. two'],
  ['| a | b |\n|---|---|\n| 1 | 2 |', 'a\tb\n1\t2'],
  ['one  \ntwo', 'one\ntwo'],
  ['a<br>b <i>c</i>\n\n| d |\n|---|\n| e<br>f |', 'a\nb c\n\nd\ne f'],
])('%j loses its marks and nothing else', ([markdown, plain]) => {
  expect(plainText(markdown!)).toBe(plain)
})
