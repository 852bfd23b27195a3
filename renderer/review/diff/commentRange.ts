import type { LineComment } from '#renderer/review/comments/types.ts'
import type { DiffView } from './diffView.ts'
import type { DiffRow } from './rows.ts'

const mostLines = 40

/**
 * What a comment written now would be about: the selection, if the line lies in it or none is named, else that line alone.
 * Only lines of the new version have numbers that mean something to whoever answers. Null where there is none.
 */
export function commentRange(
  view: Pick<DiffView, 'selectedRows' | 'cursorRow' | 'numberOf'>,
  path: string,
  row: DiffRow | null = null,
): (Omit<LineComment, 'text' | 'around'> & { last: DiffRow }) | null {
  const selected = view.selectedRows()
  const own = row ?? view.cursorRow()
  const rows = selected.length > 0 && (row === null || selected.includes(row)) ? selected : own ? [own] : []
  const numbered = rows.filter((each) => each.modified !== null && view.numberOf(each) !== null)
  const numbers = numbered.map((each) => view.numberOf(each)!)
  if (numbers.length === 0) return null
  const snippet = numbered.slice(0, mostLines).map(({ text }) => text)
  return {
    path,
    startLine: Math.min(...numbers),
    endLine: Math.max(...numbers),
    snippet: snippet.join('\n').trimEnd(),
    last: numbered.at(-1)!,
  }
}
