import type { MathNode } from './nodes.ts'

export type MathVariant =
  'normal' | 'bold' | 'italic' | 'sans-serif' | 'monospace' | 'script' | 'fraktur' | 'double-struck'

interface Alphabet {
  /** Where its A, a, 0, Α and α are. */
  starts: { A: number; a: number; 0?: number; Α?: number; α?: number }
  /** Letters that Unicode had before it had the alphabet. */
  elsewhere?: Record<string, string>
}

/** The browser heeds no variant but `normal`; all others are letters of their own. */
const alphabets: Record<Exclude<MathVariant, 'normal'>, Alphabet> = {
  bold: { starts: { A: 0x1d400, a: 0x1d41a, 0: 0x1d7ce, Α: 0x1d6a8, α: 0x1d6c2 } },
  italic: { starts: { A: 0x1d434, a: 0x1d44e, Α: 0x1d6e2, α: 0x1d6fc }, elsewhere: { h: 'ℎ' } },
  'sans-serif': { starts: { A: 0x1d5a0, a: 0x1d5ba, 0: 0x1d7e2 } },
  monospace: { starts: { A: 0x1d670, a: 0x1d68a, 0: 0x1d7f6 } },
  script: {
    starts: { A: 0x1d49c, a: 0x1d4b6 },
    elsewhere: { B: 'ℬ', E: 'ℰ', F: 'ℱ', H: 'ℋ', I: 'ℐ', L: 'ℒ', M: 'ℳ', R: 'ℛ', e: 'ℯ', g: 'ℊ', o: 'ℴ' },
  },
  fraktur: { starts: { A: 0x1d504, a: 0x1d51e }, elsewhere: { C: 'ℭ', H: 'ℌ', I: 'ℑ', R: 'ℜ', Z: 'ℨ' } },
  'double-struck': {
    starts: { A: 0x1d538, a: 0x1d552, 0: 0x1d7d8 },
    elsewhere: { C: 'ℂ', H: 'ℍ', N: 'ℕ', P: 'ℙ', Q: 'ℚ', R: 'ℝ', Z: 'ℤ' },
  },
}

const ranges = [
  ['A', /[A-Z]/],
  ['a', /[a-z]/],
  ['0', /[0-9]/],
  ['Α', /[Α-ΡΣ-Ω]/],
  ['α', /[α-ω]/],
] as const

function letterIn({ starts, elsewhere = {} }: Alphabet, letter: string): string {
  if (Object.hasOwn(elsewhere, letter)) return elsewhere[letter] ?? letter
  const [first] = ranges.find(([, range]) => range.test(letter)) ?? []
  const start = first && starts[first]
  return first && start ? String.fromCodePoint(start + letter.charCodeAt(0) - first.charCodeAt(0)) : letter
}

/** Sets all letters and digits of a node in another font. Signs stay as they are. */
export function applyMathVariant(node: MathNode, variant: MathVariant): MathNode {
  if (node.children) return { ...node, children: node.children.map((child) => applyMathVariant(child, variant)) }
  const { tag, text = '', attrs } = node
  if (tag !== 'mi' && tag !== 'mn' && tag !== 'mtext') return node
  const upright = { ...node, attrs: { ...attrs, mathvariant: 'normal' } }
  if (variant === 'normal') return upright
  const letters = text.replace(/[0-9A-Za-zΑ-ω]/g, (letter) => letterIn(alphabets[variant], letter))
  // A letter that the font doesn't have keeps its own slant.
  return letters === text ? node : { ...upright, text: letters }
}
