/** Which part of a changed line is new, and which of the old one is gone. */
import { blocksOf, type DiffRow } from './rows.ts'

/** Where a line has changed, counted from its beginning. */
export type Words = readonly [from: number, to: number]

/** Of more lines than that nobody looks for the pairs. */
const mostPairs = 2500

/** Worked out block by block, when a line of it comes into sight. Null where the whole line is new, or gone. */
export function changedWords(rows: readonly DiffRow[]): (row: DiffRow) => Words | null {
  let blocks: Map<DiffRow, readonly DiffRow[]> | null = null
  const found = new Map<DiffRow, Words | null>()
  return (row) => {
    if (row.type === ' ') return null
    blocks ??= new Map(blocksOf(rows).flatMap((block) => block.map((each) => [each, block] as const)))
    if (!found.has(row)) compareLines(blocks.get(row)!, found)
    return found.get(row) ?? null
  }
}

/** Each old line with the new one that has most in common with it. Both come in order. */
function compareLines(block: readonly DiffRow[], found: Map<DiffRow, Words | null>): void {
  for (const row of block) found.set(row, null)
  const removed = block.filter(({ type }) => type === '-')
  let added = block.filter(({ type }) => type === '+')
  if (removed.length * added.length > mostPairs) return
  for (const old of removed) {
    const best = added.map((now) => ({ now, ...sharedEnds(old.text, now.text) })).sort((a, b) => b.share - a.share)[0]
    if (!best || best.share < 0.15) continue
    added = added.slice(added.indexOf(best.now) + 1)
    const { start, end } = best
    found.set(old, [start, old.text.length - end])
    found.set(best.now, [start, best.now.text.length - end])
  }
}

const isWord = (character: string | undefined) => character !== undefined && /[\p{L}\p{N}_$]/u.test(character)

/** How many characters two lines share at both ends, never half a word, and how much of the shorter line that is. */
export function sharedEnds(a: string, b: string): { start: number; end: number; share: number } {
  const most = Math.min(a.length, b.length)
  let start = 0
  while (start < most && a[start] === b[start]) start++
  let end = 0
  while (end < most - start && a.at(-1 - end) === b.at(-1 - end)) end++
  const cutsStart = () => isWord(a[start - 1]) && (isWord(a[start]) || isWord(b[start]))
  const cutsEnd = () => isWord(a.at(-end)) && (isWord(a.at(-end - 1)) || isWord(b.at(-end - 1)))
  while (start > 0 && cutsStart()) start--
  while (end > 0 && cutsEnd()) end--
  const indent = /^\s*/.exec(a.slice(0, start))![0].length
  const length = Math.min(a.trim().length, b.trim().length)
  return { start, end, share: length === 0 ? 0 : (start - indent + end) / length }
}
