/** What has changed in a file, as two texts side by side. */
import { hunkText, isNew, isOld, parseUnifiedHunks, type UnifiedHunk } from './hunks.ts'

export interface DiffDocument {
  original: string
  modified: string
  /** Which line of the old file each line of `original` is; null for the gap between two hunks. */
  originalNumbers: (number | null)[]
  modifiedNumbers: (number | null)[]
  /** Where each begins in `modified`, counted from 1. */
  hunks: { modifiedLine: number; patch: string }[]
}

/** The changed places alone, one below the other. */
export function diffDocumentFromPatches(patches: readonly string[]): DiffDocument {
  const sides = { original: [] as string[], modified: [] as string[] }
  const numbers = { original: [] as (number | null)[], modified: [] as (number | null)[] }
  const add = (side: keyof typeof sides, text: string, number: number | null) => {
    sides[side].push(text)
    numbers[side].push(number)
  }
  const hunks: DiffDocument['hunks'] = []
  for (const hunk of patches.flatMap(parseUnifiedHunks)) {
    if (sides.original.length > 0) {
      add('original', '', null)
      add('modified', '', null)
    }
    hunks.push({ modifiedLine: sides.modified.length + 1, patch: hunkText(hunk) })
    let { oldStart, newStart } = hunk
    for (const line of hunk.lines) {
      if (isOld(line)) add('original', line.text, oldStart++)
      if (isNew(line)) add('modified', line.text, newStart++)
    }
  }
  return {
    original: sides.original.join('\n'),
    modified: sides.modified.join('\n'),
    originalNumbers: numbers.original,
    modifiedNumbers: numbers.modified,
    hunks,
  }
}

const upTo = (length: number) => Array.from({ length }, (_, at) => at + 1)

/** The whole file, as it is and as it was. Null when the patch doesn't lead to the text. */
export function wholeFileDiffDocument(patch: string, current: string): DiffDocument | null {
  const now = current.split('\n')
  const hunks = parseUnifiedHunks(patch)
  const parts: string[][] = []
  let end = 0
  for (const { newStart, lines } of hunks) {
    const added = lines.filter(isNew)
    const start = Math.max(0, added.length > 0 ? newStart - 1 : newStart)
    if (added.some(({ text }, at) => now[start + at] !== text)) return null
    parts.push(
      now.slice(end, start),
      lines.filter(isOld).map(({ text }) => text),
    )
    end = start + added.length
  }
  const before = [...parts, now.slice(end)].flat()
  return {
    original: before.join('\n'),
    modified: current,
    originalNumbers: upTo(before.length),
    modifiedNumbers: upTo(now.length),
    hunks: hunks.map((hunk) => ({ modifiedLine: Math.max(1, hunk.newStart), patch: hunkText(hunk) })),
  }
}

/** A file that wasn't there before. */
export function newFileDiffDocument(text: string): DiffDocument {
  const lines = text.split('\n')
  if (lines.length > 1 && lines.at(-1) === '') lines.pop()
  const added: UnifiedHunk = {
    ...{ oldStart: 0, oldCount: 0, newStart: 1, header: `@@ -0,0 +1,${lines.length} @@` },
    lines: lines.map((line) => ({ type: '+', text: line })),
  }
  return {
    ...{ original: '', originalNumbers: [] },
    modified: lines.join('\n'),
    modifiedNumbers: upTo(lines.length),
    hunks: [{ modifiedLine: 1, patch: hunkText(added) }],
  }
}
