/** Two versions of a text, line by line, without what is the same far around. */
import { Chunk } from '@codemirror/merge'
import { Text } from '@codemirror/state'
import { plainText } from './lineEnds.ts'

export interface ComparedLine {
  kind: 'same' | 'remove' | 'add'
  text: string
  /** In the new version; null for a line that it doesn't have. */
  line: number | null
  /** What stands between it and the row above is the same in both, and left out. */
  isApart: boolean
}

const around = 2
const mostRows = 400

/** `isCut`: there are more rows than anybody would want to see. */
export function compareLines(before: string, after: string): { rows: ComparedLine[]; isCut: boolean } {
  // Each line ends in the same way, the last one too.
  const [a, b] = [before, after].map((text) => Text.of([...plainText(text).split('\n'), ''])) as [Text, Text]
  const chunks = Chunk.build(a, b)
  const firstLine = (chunk: Chunk) => (chunk.fromB > b.length ? b.lines + 1 : b.lineAt(chunk.fromB).number)
  const rows: ComparedLine[] = []
  /** The first line of the new version that has no row yet. */
  let next = 1
  const add = (kind: ComparedLine['kind'], text: string, line: number | null, isApart = false) =>
    rows.push({ kind, text, line, isApart })
  const same = (from: number, to: number) => {
    const isApart = rows.length > 0 && from > next
    for (let line = Math.max(next, from); line <= to; line++) {
      add('same', b.line(line).text, line, isApart && line === from)
      next = line + 1
    }
  }
  for (const [index, chunk] of chunks.entries()) {
    if (rows.length > mostRows) break
    const at = firstLine(chunk)
    same(at - around, at - 1)
    for (const text of linesBetween(a, chunk.fromA, chunk.toA)) add('remove', text, null)
    const added = linesBetween(b, chunk.fromB, chunk.toB)
    for (const [place, text] of added.entries()) add('add', text, at + place)
    next = at + added.length
    const following = chunks[index + 1]
    same(next, Math.min(next + around - 1, following ? firstLine(following) - 1 : b.lines - 1))
  }
  return { rows: rows.slice(0, mostRows), isCut: rows.length > mostRows }
}

/** A chunk ends after the last line's end, which the last line of a text doesn't have. */
function linesBetween(text: Text, from: number, to: number): string[] {
  return from === to ? [] : text.sliceString(from, Math.min(to - 1, text.length)).split('\n')
}
