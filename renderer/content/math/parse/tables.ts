/** The commands that the parser knows. Maps, so that no name finds anything but what is written here. */
import type { MathVariant } from './letters.ts'

/**
 * The trim matters: a line break at either end would otherwise become an empty word and so a pair
 * without a value. Neither name nor sign may hold a space or a colon, since both are split on. Of
 * two pairs with the same name the later wins.
 */
const readPairs = (words: string): ReadonlyMap<string, string> =>
  new Map(
    words
      .trim()
      .split(/\s+/)
      .map((word) => word.split(':') as [string, string]),
  )

/**
 * `commandSign` makes these a plain `mi`, which the browser slants when it holds a single letter.
 */
export const lowerGreek = readPairs(`
  alpha:α beta:β gamma:γ delta:δ epsilon:ϵ varepsilon:ε zeta:ζ eta:η theta:θ vartheta:ϑ iota:ι kappa:κ lambda:λ mu:μ nu:ν
  xi:ξ omicron:ο pi:π varpi:ϖ rho:ρ varrho:ϱ sigma:σ varsigma:ς tau:τ upsilon:υ phi:ϕ varphi:φ chi:χ psi:ψ omega:ω`)

/**
 * These go through `word`, whose `mathvariant` of `normal` keeps them upright.
 */
export const upperGreek = readPairs(`
  Gamma:Γ Delta:Δ Theta:Θ Lambda:Λ Xi:Ξ Pi:Π Sigma:Σ Upsilon:Υ Phi:Φ Psi:Ψ Omega:Ω`)

export const slantedLetters = readPairs('hbar:ℏ ell:ℓ wp:℘')
export const uprightLetters = readPairs('infty:∞ Re:ℜ Im:ℑ aleph:ℵ emptyset:∅ varnothing:∅')

/**
 * Some delimiters are here as well as in `delimiters`: `commandSign` finds them here first, while
 * `readDelimiter` looks only there.
 */
export const operators = readPairs(`
  partial:∂ nabla:∇ angle:∠ triangle:△
  pm:± mp:∓ times:× cdot:⋅ div:÷ ast:∗ star:⋆ circ:∘ bullet:• oplus:⊕ otimes:⊗ odot:⊙
  le:≤ leq:≤ ge:≥ geq:≥ ne:≠ neq:≠ approx:≈ equiv:≡ sim:∼ simeq:≃ cong:≅ propto:∝ ll:≪ gg:≫ prec:≺ succ:≻ preceq:⪯
  succeq:⪰ mid:∣ parallel:∥ perp:⊥
  to:→ rightarrow:→ leftarrow:← gets:← leftrightarrow:↔ Rightarrow:⇒ Leftarrow:⇐ Leftrightarrow:⇔ iff:⇔ implies:⟹
  impliedby:⟸ mapsto:↦ uparrow:↑ downarrow:↓
  in:∈ notin:∉ ni:∋ subset:⊂ supset:⊃ subseteq:⊆ supseteq:⊇ cup:∪ cap:∩ setminus:∖
  land:∧ wedge:∧ lor:∨ vee:∨ neg:¬ lnot:¬ forall:∀ exists:∃ nexists:∄
  dots:… ldots:… cdots:⋯ vdots:⋮ ddots:⋱ therefore:∴ because:∵ prime:′ dagger:† ddagger:‡
  langle:⟨ rangle:⟩ lfloor:⌊ rfloor:⌋ lceil:⌈ rceil:⌉ backslash:\\`)

/** Their limits stand under and over them where there is room. */
export const movingOperators: ReadonlyMap<string, string> = new Map([
  ...readPairs(`
    sum:∑ prod:∏ coprod:∐ bigcup:⋃ bigcap:⋂ bigoplus:⨁ bigotimes:⨂ bigvee:⋁ bigwedge:⋀
    lim:lim max:max min:min sup:sup inf:inf`),
  ['limsup', 'lim sup'],
  ['liminf', 'lim inf'],
])
/**
 * Kept apart from `movingOperators`, since integrals have their limits at the side even in a
 * formula that stands alone.
 */
export const integrals = readPairs('int:∫ iint:∬ iiint:∭ oint:∮')

/**
 * Nothing is trimmed here, so the first name must follow the backtick at once, or the set would
 * hold an empty name.
 */
export const functionNames: ReadonlySet<string> = new Set(
  `sin cos tan cot sec csc arcsin arccos arctan sinh cosh tanh coth log ln lg exp det dim gcd hom ker arg deg Pr mod bmod
  pmod`.split(/\s+/),
)

/**
 * The keys are names as `readCommand` gives them, without the backslash: one sign or a run of
 * letters. A negative width draws the neighbours together.
 */
export const spaces: ReadonlyMap<string, string> = new Map([
  [',', '0.167em'],
  [':', '0.222em'],
  ['>', '0.222em'],
  [';', '0.278em'],
  ['!', '-0.167em'],
  [' ', '0.25em'],
  ['quad', '1em'],
  ['qquad', '2em'],
])

/**
 * The string is spread into single signs, each of which stands for itself. Only `\|` becomes
 * another sign.
 */
export const escapedSigns: ReadonlyMap<string, string> = new Map([
  ...[...'{}%$#&_'].map((sign) => [sign, sign] as const),
  ['|', '‖'],
])

interface Accent {
  sign: string
  /**
   * Decides whether the sign stands over or under its base.
   */
  tag: 'mover' | 'munder'
  stretchy?: boolean
  /** The letters have no such sign that grows: the view draws it. */
  line?: 'over' | 'under'
}

export const accents: ReadonlyMap<string, Accent> = new Map<string, Accent>([
  ['hat', { sign: 'ˆ', tag: 'mover' }],
  ['widehat', { sign: '\u0302', tag: 'mover', stretchy: true }],
  ['bar', { sign: '¯', tag: 'mover' }],
  ['overline', { sign: '¯', tag: 'mover', stretchy: true, line: 'over' }],
  ['tilde', { sign: '˜', tag: 'mover' }],
  ['widetilde', { sign: '~', tag: 'mover', stretchy: true }],
  ['vec', { sign: '→', tag: 'mover', stretchy: true }],
  ['dot', { sign: '˙', tag: 'mover' }],
  ['ddot', { sign: '¨', tag: 'mover' }],
  ['underline', { sign: '_', tag: 'munder', stretchy: true, line: 'under' }],
  ['overbrace', { sign: '⏞', tag: 'mover', stretchy: true }],
  ['underbrace', { sign: '⏟', tag: 'munder', stretchy: true }],
])

/**
 * For `normal`, `applyMathVariant` only sets an attribute; the others swap the letters themselves.
 * A bold x is 0x1d41a + 23 = 0x1d431, since x comes 23 places after a.
 */
export const fonts: ReadonlyMap<string, MathVariant> = new Map([
  ['mathrm', 'normal'],
  ['operatorname', 'normal'],
  ['mathbf', 'bold'],
  ['boldsymbol', 'bold'],
  ['bm', 'bold'],
  ['mathit', 'italic'],
  ['mathsf', 'sans-serif'],
  ['mathtt', 'monospace'],
  ['mathcal', 'script'],
  ['mathfrak', 'fraktur'],
  ['mathbb', 'double-struck'],
])

/** What stands before and behind the table of an environment. */
export const tableFences: ReadonlyMap<string, readonly [string, string]> = new Map([
  ['pmatrix', ['(', ')']],
  ['bmatrix', ['[', ']']],
  ['Bmatrix', ['{', '}']],
  ['vmatrix', ['|', '|']],
  ['Vmatrix', ['‖', '‖']],
  ['cases', ['{', '']],
])

/**
 * Only the names are held: nothing here tells one size from another.
 */
export const sizedDelimiters: ReadonlySet<string> = new Set(
  'big Big bigg Bigg bigl Bigl biggl Biggl bigr Bigr biggr Biggr bigm Bigm'.split(' '),
)

/** The commands among them. All other signs stand for themselves. */
export const delimiters: ReadonlyMap<string, string> = new Map([
  ['|', '‖'],
  ...readPairs('langle:⟨ rangle:⟩ lfloor:⌊ rfloor:⌋ lceil:⌈ rceil:⌉ lvert:| rvert:| lVert:‖ rVert:‖ backslash:\\'),
])
