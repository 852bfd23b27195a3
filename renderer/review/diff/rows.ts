/** A document of changes as the lines that a view shows, one below the other. */
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import { type HunkLine, parseUnifiedHunks } from '#renderer/foundation/workspace/hunks.ts'

export interface DiffRow extends HunkLine {
  /** Which line of `original` and of `modified` it is, counted from 1; null on the side that doesn't have it. */
  original: number | null
  modified: number | null
  /** Opens a hunk, and this is what git says of the place: mostly the function around it. */
  heading: string | null
}

export function diffRows(docs: DiffDocument): DiffRow[] {
  const sides = { original: docs.original.split('\n'), modified: docs.modified.split('\n') }
  if (docs.originalNumbers.length === 0) sides.original = []
  if (docs.modifiedNumbers.length === 0) sides.modified = []
  const rows: DiffRow[] = []
  const at = { original: 0, modified: 0 }

  /** What both have, up to a line. The gap between two hunks is nobody's. */
  function keepUntil(end: number) {
    while (at.modified < end) {
      const number = docs.modifiedNumbers[at.modified]
      const text = sides.modified[at.modified]!
      const place = { original: ++at.original, modified: ++at.modified }
      if (number !== null) rows.push({ type: ' ', text, ...place, heading: null })
    }
  }

  for (const { modifiedLine, patch } of docs.hunks) {
    const [hunk] = parseUnifiedHunks(patch)
    if (!hunk) continue
    const hasNew = hunk.lines.some(({ type }) => type !== '-')
    // In a whole file, a hunk that only removes names the line before it.
    const isAfter = !hasNew && hunk.newStart > 0 && docs.modifiedNumbers[modifiedLine - 1] === hunk.newStart
    keepUntil(isAfter ? modifiedLine : modifiedLine - 1)
    let heading: string | null = headingOf(hunk.header)
    for (const { type, text, open } of hunk.lines) {
      const original = type === '+' ? null : ++at.original
      const modified = type === '-' ? null : ++at.modified
      rows.push({ type, text, open, original, modified, heading })
      heading = null
    }
  }
  keepUntil(sides.modified.length)
  return rows
}

const headingOf = (header: string) => header.replace(/^@@.*?@@\s?/, '')

/** Lines that differ only in the white space around them count as the same. */
export function withoutSpaceChanges(rows: readonly DiffRow[]): DiffRow[] {
  return blocksOf(rows).flatMap((block) => {
    const removed = block.filter(({ type }) => type === '-')
    const added = block.filter(({ type }) => type === '+')
    if (removed.length === 0 || added.length === 0) return block
    const result: DiffRow[] = []
    for (const old of removed) {
      const same = added.findIndex(({ text }) => text.trim() === old.text.trim())
      if (same < 0) result.push(old)
      else {
        const before = added.splice(0, same + 1)
        const row = before.pop()!
        result.push(...before, { ...row, type: ' ', original: old.original, heading: old.heading ?? row.heading })
      }
    }
    return [...result, ...added]
  })
}

/** Neighbours that were changed together; a line that wasn't stands alone. */
export function blocksOf(rows: readonly DiffRow[]): DiffRow[][] {
  const blocks: DiffRow[][] = []
  for (const row of rows) {
    const last = blocks.at(-1)
    if (last && row.type !== ' ' && last[0]!.type !== ' ' && row.heading === null) last.push(row)
    else blocks.push([row])
  }
  return blocks
}
