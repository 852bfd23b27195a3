/** What a person looks at in a terminal, kept while its screen is gone or drawn anew. It is found again by its words. */
import type { Terminal } from '@xterm/xterm'

export interface View {
  /** The line at the top, counted from the first one that there is. */
  top: number
  isAtEnd: boolean
  lines: readonly string[]
  /** What is selected, beginning so many lines below the top. */
  selected: { column: number; below: number; length: number } | null
}

/** So many lines tell a place. What runs may be writing the last ones anew. */
const telling = 10

/** Null for who has just the latest before them. */
export function viewOf(term: Terminal): View | null {
  const { viewportY: top, baseY, type } = term.buffer.active
  const range = term.getSelectionPosition()
  if (type === 'alternate' || (top === baseY && !range)) return null
  return {
    top,
    isAtEnd: top === baseY,
    lines: Array.from({ length: Math.min(telling, term.rows) }, (_, at) => lineOf(term, top + at)),
    selected: range
      ? {
          column: range.start.x,
          below: range.start.y - top,
          length: (range.end.y - range.start.y) * term.cols + range.end.x - range.start.x,
        }
      : null,
  }
}

export function showView(term: Terminal, { top, isAtEnd, lines, selected }: View) {
  // Lines only ever go at the beginning.
  let at = top
  while (at >= 0 && !lines.every((line, below) => lineOf(term, at + below) === line)) at--
  if (at < 0) return
  if (!isAtEnd) term.scrollToLine(at)
  if (selected && at + selected.below >= 0) term.select(selected.column, at + selected.below, selected.length)
}

const lineOf = (term: Terminal, at: number) => term.buffer.active.getLine(at)?.translateToString(true) ?? ''
