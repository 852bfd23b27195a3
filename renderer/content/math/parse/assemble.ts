/*
 * Joins nodes into bigger ones: scripts onto a base, a body between fences, rows into a table. It
 * keeps no state and never changes a node it is given; holding the limits of an operator makes a
 * copy. A table goes through the fence builder too, if its environment has an entry in the fence
 * map.
 */
import { branch, leaf, type MathNode, stretchyFence } from './nodes.ts'
import { tableFences } from './tables.ts'

/**
 * Up to three primes share one sign; a count of four falls past the list and gives four single
 * signs.
 */
export const primes = (count: number): string => ['', '′', '″', '‴'][count] ?? '′'.repeat(count)

/** `isMoved`: they stand under and over it. */
export function withScripts(base: MathNode, below?: MathNode, above?: MathNode, isMoved = false): MathNode {
  if (below && above) return branch(isMoved ? 'munderover' : 'msubsup', [base, below, above])
  if (below) return branch(isMoved ? 'munder' : 'msub', [base, below])
  return above ? branch(isMoved ? 'mover' : 'msup', [base, above]) : base
}

/** Where there is little room, the browser would move the limits of a big operator to its side. */
export const withHeldLimits = (base: MathNode): MathNode =>
  base.tag === 'mo' ? { ...base, attrs: { ...base.attrs, movablelimits: 'false' } } : base

export function fenced(opening: string | null, body: readonly MathNode[], closing: string | null): MathNode {
  // Null and an empty text both give no fence, so `cases` has a brace on its left only.
  const fence = (text: string | null) => (text ? [stretchyFence(text)] : [])
  return branch('mrow', [...fence(opening), ...body, ...fence(closing)])
}

/** Sides that meet at the sign between them. */
const isAligned = (name: string) => /^(?:align|aligned|alignat|alignedat|split)\*?$/.test(name)

export function table(name: string, rows: readonly (readonly MathNode[])[]): MathNode {
  // A leaf has no list of children, so it never counts as empty.
  const isEmpty = (row: readonly MathNode[]) => row.every(({ children }) => children?.length === 0)
  const last = rows.at(-1) ?? []
  // A `\\` behind the last row leaves an empty row, which is dropped. A sole empty row stays.
  const shown = rows.length > 1 && isEmpty(last) ? rows.slice(0, -1) : rows
  const columnalign = name === 'cases' ? 'left left' : isAligned(name) ? 'right left' : ''
  const content = branch(
    'mtable',
    shown.map((cells) => branch('mtr', cells)),
    columnalign ? { columnalign } : undefined,
  )
  const fences = tableFences.get(name)
  return fences ? fenced(fences[0], [content], fences[1]) : content
}

export const word = (text: string): MathNode => leaf('mi', text, { mathvariant: 'normal' })
