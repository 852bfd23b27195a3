import type { ReasoningRow, ReplyRow, TranscriptEntry } from '#renderer/foundation/thread/types.ts'

type TextRow = ReplyRow | ReasoningRow

/**
 * The reply or thought that has grown, if nothing else is different. It needn't be the last row: somebody may have written
 * in between, or an agent been sent out.
 */
export function grownRow(
  before: readonly TranscriptEntry[],
  now: readonly TranscriptEntry[],
): { was: TranscriptEntry; row: TextRow } | null {
  if (before.length !== now.length) return null
  let grown: ReturnType<typeof grownRow> = null
  for (let at = now.length - 1; at >= 0; at--) {
    if (before[at] === now[at]) continue
    const [was, row] = [before[at]!, now[at]!]
    if (grown || row.id !== was.id || row.kind !== was.kind) return null
    if (row.kind !== 'reply' && row.kind !== 'reasoning') return null
    grown = { was, row }
  }
  return grown
}
