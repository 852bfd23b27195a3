/** What a person allowed needn't have run, and what they denied needn't be shown as a failure. */
import { formatClockTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { remembered } from '#renderer/foundation/thread/identity.ts'
import { isBlockedCommand, isToolRefused } from '#renderer/foundation/thread/titles.ts'
import { toolUseId } from '#renderer/foundation/thread/tools.ts'
import type { ApprovalRow, ThreadApproval, ThreadState, TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import { grownRow } from './grown.ts'
import { relabelBlockedTool } from './toolRows.ts'

type Rows = readonly TranscriptEntry[]
/**
 * The object itself is the key of the memory below, so a new one means that all rows are marked
 * afresh.
 */
type Approvals = ThreadState['approvals']

/** The last answer of each conversation, for as long as nobody is asked anything. */
const latest = new WeakMap<Approvals, { rows: Rows; marked: Rows }>()

/** Rows that stay as they are stay the same objects, and so do those that it has marked before. */
export function markAllowedNotRun(rows: Rows, { approvals }: Pick<ThreadState, 'approvals'>): Rows {
  // The same rows under the same approvals give back the very same answer, so whoever compares by
  // identity sees no change.
  const before = latest.get(approvals)
  if (before?.rows === rows) return before.marked
  // While a reply streams, one row grows and the others stay. Exchanging that row spares a walk
  // through all of them.
  const grown = before && grownRow(before.rows, rows)
  // Without a grown row everything is marked again. If nothing was marked before, the new rows are
  // the answer themselves. Otherwise the row is exchanged in the marked list, where it is looked
  // up by identity, because rows left out above it shift its place.
  let marked: Rows
  if (!grown) marked = markAll(rows, approvals)
  else if (before.marked === before.rows) marked = rows
  else marked = before.marked.with(before.marked.lastIndexOf(grown.was), grown.row)
  latest.set(approvals, { rows, marked })
  return marked
}

function markAll(rows: Rows, approvals: Approvals): Rows {
  // Approvals that were given automatically are left out. If one call was asked about twice, the
  // later entry of the map counts.
  const asked = new Map<string | null, ThreadApproval>()
  for (const approval of approvals.values()) {
    if (approval.toolCallId && !approval.auto) asked.set(approval.toolCallId, approval)
  }

  // Keyed by the approval's id for the second walk below. An approval row can stand above its
  // call, so the calls must all be read before any approval is relabelled.
  const notRun = new Map<string, ThreadApproval>()
  const kept: TranscriptEntry[] = []
  for (const row of rows) {
    if (row.kind !== 'tool') {
      kept.push(row)
      continue
    }
    const approval = asked.get(toolUseId(row.item))
    // The denied approval already tells what happened, so the failed call beside it is left out.
    if (approval?.state === 'denied' && row.item.status === 'failed') continue
    if (approval && isToolRefused(row.item)) notRun.set(approval.id, approval)
    kept.push(isBlockedCommand(row.item) ? relabelBlockedTool(row) : row)
  }

  const marked = kept.map((row) => {
    if (row.kind !== 'approval' || row.approval.state !== 'allowed') return row
    const approval = notRun.get(row.approval.id)
    return approval ? allowedNotRun(row, approval) : row
  })
  // If nothing changed, the given array itself goes back. markAllowedNotRun compares `marked` with
  // `rows` to learn this, and an equal copy would defeat that.
  return marked.length === rows.length && marked.every((row, at) => row === rows[at]) ? rows : marked
}

/**
 * Remembered, so that the same row and approval give the same object at each marking.
 */
const allowedNotRun = remembered((row: ApprovalRow, { decidedBy, decidedAt }: ThreadApproval): ApprovalRow => {
  const time = formatClockTime(decidedAt)
  const status = decidedBy?.name
    ? translate('approval.allowed_not_run_by', { name: decidedBy.name, time })
    : translate('approval.allowed_not_run', { time })
  // Copies the row and its approval, since the given ones belong to the thread's view.
  return { ...row, approval: { ...row.approval, status } }
})
