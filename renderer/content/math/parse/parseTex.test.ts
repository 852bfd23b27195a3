/*
 * Checks the parser in three ways: exact trees for chosen formulas, which samples are refused, and
 * the shape of trees made from random input. Trees are compared as short outlines, so a failure
 * can be read at a glance. The random part draws from a fixed seed and judges only tags and
 * numbers of children, not whether the formula is the right one.
 */
import { expect, test } from 'vitest'
import { broken, formulas } from '#renderer/content/math/testing/samples.ts'
import type { MathNode } from './nodes.ts'
import { parseTex } from './TexMathParser.ts'

/** Elements in short: `msup(x 2)`. */
function outline({ tag, text, children = [] }: MathNode): string {
  // Compared with undefined, so that a leaf with an empty text isn't taken for a branch.
  if (text !== undefined) return tag === 'mtext' ? `"${text}"` : text
  return tag === 'mspace' ? '_' : `${tag}(${children.map(outline).join(' ')})`
}

function inShort(latex: string, display?: 'block') {
  // The row around the whole formula is left out of the outline. A refused formula stays null,
  // which no expected text equals.
  const tree = parseTex(latex, display)
  return tree && outline(tree).replace(/^mrow\((.*)\)$/s, '$1')
}

test.each([
  ['', ''],
  ['x^2_i', 'msubsup(x i 2)'],
  ['x_i^2', 'msubsup(x i 2)'],
  ["f''^2", 'msup(f ″) msup(mrow() 2)'],
  ["f''''", 'msup(f ′′′′)'],
  ['3.14+3.x', '3.14 + 3 . x'],
  ['a-b', 'a − b'],
  ['\\frac12\\frac{12}3', 'mfrac(1 2) mfrac(12 3)'],
  ['\\sqrt[3]{x}', 'mroot(x 3)'],
  ['\\sum_{i=1}^n i', 'msubsup(∑ mrow(i = 1) n) i'],
  ['x\\limits^2', 'mover(x 2)'],
  ['\\mathbb{R}\\mathbf{x+1}\\mathcal{H}\\mathfrak{g}', 'ℝ mrow(𝐱 + 𝟏) ℋ 𝔤'],
  ['\\text{a\\_b}', '"a_b"'],
  ['\\left(\\frac{a}{b}\\right)', 'mrow(( mfrac(a b) ))'],
  ['\\left. a\\right|', 'mrow(a |)'],
  ['\\left( a', 'mrow(( a)'],
  ['\\begin{pmatrix}a&b\\\\c&d\\\\\\end{pmatrix}', 'mrow(( mtable(mtr(mtd(a) mtd(b)) mtr(mtd(c) mtd(d))) ))'],
  ['\\begin{matrix}a\\\\[4pt] b\\\\ [c]\\end{matrix}', 'mtable(mtr(mtd(a)) mtr(mtd(b)) mtr(mtd([ c ])))'],
  ['\\constructor \\toString', '"\\constructor" "\\toString"'],
  ['\\end{x}', ''],
  ['𝑥+π', '𝑥 + π'],
  ['2\\sin x(\\log n)', '2 _ sin _ x ( log _ n )'],
  ['a\\pmod{n}', 'a mrow(( mod _ n ))'],
])('%s becomes %s', (latex, expected) => {
  expect(inShort(latex)).toBe(expected)
})

test('limits of a formula that stands alone are under and over its big operators', () => {
  expect(inShort('\\sum_i^n \\int_0^1 \\sum\\nolimits_i \\operatorname*{argmin}_x', 'block')).toBe(
    'munderover(∑ i n) msubsup(∫ 0 1) msub(∑ i) munder(argmin x)',
  )
})

test('what goes past a limit is no formula', () => {
  expect(formulas.filter((latex) => !parseTex(latex, 'block'))).toEqual([])
  const cut = broken.filter((latex) => !parseTex(latex)).map((latex) => latex.slice(0, 6))
  // Only the sums, with 10,000 signs, are longer than `longestFormula`; the others here are short
  // enough and are refused for their depth or work.
  expect(cut).toEqual(['{{{{{{', '\\begin', '\\frac\\', '\\left(', 'x+x+x+', '\\sqrt[', '\\begin'])
})

/** The same numbers for the same seed. */
function createChance(seed: number) {
  let state = seed
  return (below: number) => {
    // `>>> 0` keeps the state from 0 to 2 ** 32 - 1, so the quotient stays below 1 and the result
    // below `below`.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

const tags = new Set(
  'mrow mi mn mo mtext mspace msub msup msubsup munder mover munderover mfrac msqrt mroot mtable mtr mtd'.split(' '),
)
/**
 * MathML gives each of these children a place by its order, so the number must be exact. Tags that
 * aren't listed may have any number.
 */
const childCounts: Record<string, number> = {
  mfrac: 2,
  mroot: 2,
  msub: 2,
  msup: 2,
  munder: 2,
  mover: 2,
  msubsup: 3,
  munderover: 3,
}

const isSound = ({ tag, children = [] }: MathNode): boolean =>
  tags.has(tag) && children.length === (childCounts[tag] ?? children.length) && children.every(isSound)

test('whatever is written, it becomes a formula that the browser can set, or none', () => {
  const chance = createChance(20)
  // Commands stay whole, other signs stand alone. The cut at 200 keeps the floods from crowding
  // out all other pieces.
  const pieces = [...formulas, ...broken].flatMap((latex) => latex.slice(0, 200).match(/\\[a-z]+|./gisu) ?? [])
  for (let round = 0; round < 3000; round++) {
    const latex = Array.from({ length: chance(60) }, () => pieces[chance(pieces.length)]).join('')
    const tree = parseTex(latex, round % 2 ? 'block' : 'inline')
    if (tree && !isSound(tree)) expect.fail(latex)
  }
})
