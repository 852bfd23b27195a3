/*
 * Feeds text to the stream code in growing prefixes and compares the outcome with a parse of the
 * same text in one go. Tables of strings pin down completeMarkdown and StreamBlockSplitter; the
 * other tests drive createMessageRenderer, whose renderer keeps state from call to call, so each
 * test makes its own and hands it the prefixes in order. Nodes are compared in the short notation
 * of written, or with toBe where the point is that the same node comes back.
 */
import { expect, test, vi } from 'vitest'
import type { MarkdownElement, MarkdownNodes } from '#renderer/content/markdown/nodes.ts'
import { parseMarkdown } from '#renderer/content/markdown/parse.ts'
import { renderMarkdownPart } from '#renderer/content/markdown/renderPart.ts'
import { written } from '#renderer/content/markdown/testing.ts'
import { emptySplit, StreamBlockSplitter } from './blockSplitter.ts'
import { completeMarkdown } from './complete.ts'
import { createMessageRenderer } from './messageRenderer.ts'

// With spy, the real parser still runs and its calls are recorded; the test of costs adds up the
// source lengths from them.
vi.mock('#renderer/content/markdown/parse.ts', { spy: true })

// Open marks are closed from the inside out: 'a **b *c ' loses its last blank, then gets * for the
// inner and ** for the outer one. Marks with nothing behind them yet are dropped, and a link
// without its end leaves only its words.
test.each([
  ['a **b', 'a **b**'],
  ['a **b *c ', 'a **b *c***'],
  ['a **b*', 'a **b**'],
  ['a **', 'a'],
  ['~~a `b *c', '~~a `b *c`~~'],
  ['2 * 3 and snake_case and a*b', '2 * 3 and snake_case and a*b'],
  ['- **a\n- b', '- **a\n- b'],
  ['see [the **do', 'see the **do**'],
  ['see [it](https://a.org/(b', 'see it'],
  ['see [it](https://a.org)', 'see [it](https://a.org)'],
  ['see ![it](a.p', 'see'],
  ['a[0', 'a[0'],
  ['`a [0', '`a [0`'],
  ['- [x]', '- [x]'],
  ['Steps:\n-', 'Steps:'],
  ['Steps:\n- **', 'Steps:'],
  ['- a:\n  - [', '- a:'],
  ['> a\n> 1. *', '> a'],
  ['In all:\n\n42.', 'In all:\n\n42.'],
  ['请**注', '请**注**'],
  ['„*a — **b', '„*a — **b***'],
  ['and/**or', 'and/**or**'],
  ['**a '.repeat(20), '**a '.repeat(20)],
  ['src/**/*.ts and docs/_index', 'src/**/*.ts and docs/_index'],
  ['a<br', 'a'],
  ['a <img src="b c', 'a'],
  ['a <b and c', 'a <b and c'],
  ['a <c', 'a <c'],
  ['a\n\n$$\n\\b - c \\', 'a\n\n$$\n\\b - c\n$$'],
  ['a\n- \\[', 'a'],
  ['\\[To do] *a = b', '\\[To do] *a = b*'],
  ['a ($$) *b', 'a ($$) *b*'],
  ['```\na **b\n``', '```\na **b\n```'],
  ['| a | b', '| a | b\n|-|-|'],
  ['| a | b |\n| :', '| a | b |\n|-|-|'],
  ['| a |\n|-|\n| b', '| a |\n|-|\n| b'],
])('%j is completed to %j', (source, completed) => expect(completeMarkdown(source)).toBe(completed))

/** Letter by letter, as the worst of streams does. */
function split(text: string) {
  // Each result goes into the next call, and true holds because every slice begins with the one
  // before.
  let last = emptySplit
  for (let end = 1; end <= text.length; end++) last = StreamBlockSplitter(last, text.slice(0, end), true)
  return [...last.stable, last.tail]
}

// Blank lines inside an item, a fence, a formula or a comment must not cut it, so the joined text
// has to come back as the same blocks.
test.each([
  [['a', 'b\nc', 'd']],
  [['Steps:\n1. a\n\n   more\n\n2. b', 'after']],
  [['```\na\n\nb\n```', '$$\na\n\nb\n$$', '<!-- a\n\nb -->', 'after']],
  [['1. ```bash\n   a\n   ```', '```\na\n\nb\n```', 'after']],
  [['```ts\n  [key: string]: number\n```', 'after']],
  [['[a]\n\nb\n\n[a]: https://a.org\n\nc']],
])('%j are the blocks of their text', (blocks) => expect(split(blocks.join('\n\n'))).toEqual(blocks))

/**
 * What one piece leaves open, such as a list or HTML, meets the beginning of the next, which is
 * where blocks are easily misread.
 */
const pieces = [
  'Some **bold** and `code`, with [a link](https://a.org/b) and $x_1$.',
  '## A heading',
  'Steps:\n1. one\n2. two\n   - inner\n   - inner\n3. three',
  '- [x] a $y$\n- [ ] b\n- c\n\n- d\n- e\n- f',
  '7. a\n8. b\n\n   more\n9. c\n10. d',
  '| a | b |\n|---|--:|\n| $z$ | 2 |\n| 3 | 4 |\n| 5 | 6 |\n| 7 | 8 |',
  '```ts\nconst a = `$b$`\n\n// c\n```',
  '1. run\n   ```sh\n   echo "$a$b"\n\n   ```\n2. look',
  '> [!NOTE]\n> Mind this.\n> - and\n> - that',
  '> One.\n>\n> Two.\n>\n> - a\n> - b\n>   1. c\n>   2. d\n> - e\n>\n> > f\n> >\n> > g\n>\n> Last.',
  '- a\n  - b\n    10. c\n    11. d\n\n        more\n    12. e\n  - f\n\n  g\n- h',
  '- > | a |\n  > |---|\n  > | 1 |\n  > | 2 |\n  > | 3 |\n- - b\n  - c\n  - d',
  '$$\na\n- b\n- c\n\nd\n$$',
  '***',
  '打开http://a.org/b，**注意：**请。',
  '- a ($$) <br> b\n- c ($$$) <d>\n- e: $$\n- f',
  '    code\n\n2. a\n3. b',
  '<plan>\n- a\n- b\n</plan>',
  '<div class="a">\n<b>a</b>\n*b*\n</div>\n',
  '<pre>\na\n\n- b\n</pre>\n<!-- a\n\nb -->\nc<br>\n<br>\nd',
]

/** Each piece followed by each other: with a blank line, and without. */
const texts = ['\n\n', '\n'].flatMap((gap) => pieces.map((a) => pieces.map((b) => `${a}${gap}${b}\n`)))

// The 20 pieces and two gaps make 40 groups of 20 texts. Steps of 1, 7 and 40 characters take
// turns among the groups.
test.each(texts.map((group, at) => ({ group, step: [1, 7, 40][at % 3]! })))(
  'at the end of every line, a stream shows what a parse of all its text would (%#)',
  ({ group, step }) => {
    for (const text of group) {
      const render = createMessageRenderer('en')
      for (let end = 1; end <= text.length; end++) {
        const isLineEnd = text[end - 1] === '\n'
        // With a step of 7, the renderer sees the prefixes of 7, 14, 21 characters and so on, and
        // every end of a line besides.
        if (!isLineEnd && end % step !== 0) continue
        const sofar = text.slice(0, end)
        const { stable, tail } = render(sofar, true, true)
        // Nothing is compared in the middle of a line, but the call has changed the renderer's
        // state, which the next end of a line must cope with.
        if (!isLineEnd) continue
        expect(written([...stable, ...tail]), sofar).toBe(written(renderMarkdownPart(completeMarkdown(sofar), 'en')))
      }
      expect(written(render(text, false, false).stable), text).toBe(written(renderMarkdownPart(text, 'en')))
    }
  },
)

test.each([
  'Here is the plan:\n- **Name**: a\n* *b*\n2. c',
  '- All:\n  - **a** b\n  - [c](https://d.org)\n\n> All:\n> - `a` **b**',
  '请**注意：**，见：*一*（**二**）',
  'So:\n\n$$\na\n- b\n# c\n\n* d\n$$\n\nand \\[\n1. e\n\\]',
])('no mark shows, and none is misread, while %j arrives', (text) => {
  const render = createMessageRenderer('en')
  for (let end = 1; end <= text.length; end++) {
    const { stable, tail } = render(text.slice(0, end), true, true)
    // A block formula may rightly hold stars and dashes, so it is taken out first. The heading in
    // the next pattern is there because a lone dash below "Here is the plan:" would underline it
    // as an h2.
    const words = written([...stable, ...tail]).replace(/math\[label=block\]\([^)]*\)/g, '')
    expect(words, text.slice(0, end)).not.toMatch(/h\d\(|\*|-/)
  }
})

test('finished items stay the same nodes while their list grows', () => {
  const render = createMessageRenderer('en')
  // hasGrown is passed as monotonic: true vouches that the text only grew, false leaves the
  // renderer to find out.
  const firstItem = (text: string, hasGrown = true) =>
    (render(text, true, hasGrown).tail[0] as MarkdownElement).children[1]
  const first = firstItem('- a\n- b\n- c')
  expect(firstItem('- a\n- b\n- c\n- d\n- e')).toBe(first)
  // The text is as long as the one before, so only comparing the two can tell that the first item
  // changed and must not be reused.
  expect(written([firstItem('- x\n- b\n- c\n- d\n- e', false)!])).toBe('li(x)')
})

/** The element at the end of a way through the tail, by places among the elements of each. */
function elementAt(nodes: MarkdownNodes, [at = 0, ...way]: number[]): MarkdownElement {
  // Text between elements isn't counted, so [0, 0, 0] leads from a quote through its list to the
  // first item.
  const found = nodes.filter((node) => typeof node === 'object')[at]!
  return way.length > 0 ? elementAt(found.children, way) : found
}

test.each<[string, string, string, number[]]>([
  ['a quote', '> a\n>\n', '> b\n>\n', [0, 0]],
  ['an inner list', '- a\n  1. b\n', '  1. c\n', [0, 0, 0, 0]],
  ['a list in a quote', '> - a\n', '> - b\n', [0, 0, 0]],
  ['words without an end', 'a\n'.repeat(3000), 'b c d\n'.repeat(100), [0]],
  ['numbered lines', 'a 1\n'.repeat(3000), 'b 2\n'.repeat(200), [0]],
  ['words among marks', '**a** `b` '.repeat(1000), '[c](https://d.org) '.repeat(40), [0]],
  ['quoted words without an end', '> a b.\n'.repeat(3000), '> b c d\n'.repeat(100), [0, 0]],
])('what is finished in %s is read only once', (_, first, more, way) => {
  const render = createMessageRenderer('en')
  let text = first
  const step = () => elementAt(render((text += more), true, true).tail, way)
  // These steps bring in enough text for the element to be finished; the two after them must then
  // return the very same object.
  for (let steps = 0; steps < 3; steps++) step()
  const finished = step()
  expect(step()).toBe(finished)
  expect(written(render(text, false, false).stable)).toBe(written(renderMarkdownPart(text, 'en')))
})

test.each([
  ['HTML', '<div>\n', '<b>some</b> words\n'],
  ['HTML that may hold blank lines', '<pre>\n', 'some words\n\n'],
  ['a comment', '<!--\n', 'some words\n\n'],
  ['breaks', '', '<br>'],
  ['lines of breaks', 'a', '<br>\n'],
])('%s without an end costs no more the longer it is', (_, opening, piece) => {
  const render = createMessageRenderer('en')
  let text = opening
  const step = () => render((text += piece.repeat(10)), true, true)
  while (text.length < 20_000) step()
  // Forgets what was parsed while the text grew, so that only the next three steps count.
  vi.mocked(parseMarkdown).mockClear()
  for (let steps = 0; steps < 3; steps++) step()
  const read = vi.mocked(parseMarkdown).mock.calls.map(([source]) => source.length)
  // The text has at least 20,000 characters by now, so parsing it whole even once would exceed the
  // limit.
  expect(read.reduce((sum, length) => sum + length, 0)).toBeLessThan(15_000)
})

test('a footnote is one while its note stands in another block, and the stub never shows', () => {
  // The note is in a finished block and its second reference in the tail. A tail parsed without
  // the label would show [^1] as plain letters.
  const { stable, tail } = createMessageRenderer('en')('a[^1]\n\n[^1]: note\n\nb[^1]\n```\nc', true, true)
  expect(written([...stable, ...tail])).toBe('p(asup(1))div(p(sup(1) note))p(bsup(1))pre(code(c\n))')
})

test('the end of a stream keeps the nodes of finished blocks, and mends what the lines could not tell', () => {
  const render = createMessageRenderer('en')
  const text = 'First.\n\n[a]\n\n> [a]: https://a\n\nLast.'
  const { stable } = render(text, true, true)
  const whole = render(text, false, false).stable
  // The call that ends the stream clears the renderer's own state, so the same node can only come
  // from a cache outside it.
  expect(whole[0]).toBe(stable[0])
  expect(written(whole)).toContain('a[href=https://a/')
})

test('blocks that the lines cut wrongly, or that may hold a definition, lose nothing while they arrive', () => {
  for (const text of ['One.\n\n<pre>\na\n\nb\n</pre>\n\nTwo.\n\nThree', 'One.\n\n`a]: b`\n\nTwo.\n\n Three']) {
    const render = createMessageRenderer('en')
    for (let end = 1; end < text.length; end++) render(text.slice(0, end), true, true)
    // Still streaming, yet comparable with a plain parse: both texts end in words that leave no
    // mark open.
    const { stable, tail } = render(text, true, true)
    expect(written([...stable, ...tail])).toBe(written(renderMarkdownPart(text, 'en')))
  }
})
