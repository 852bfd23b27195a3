/**
 * A transcript isn't drawn row by row but cell by cell, one for each block that the eye sees: routine steps share one,
 * a thought rides on its reply, a finished turn folds into a line. A cell stays the very same object for as long as it
 * shows the same, so that one more word of a reply draws one cell anew.
 */
import { sameItems } from '#renderer/foundation/thread/identity.ts'
import type { ThreadState, TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import { insertDaySeparators } from './days.ts'
import { foldFinishedTurns } from './fold.ts'
import { groupTranscriptCells } from './group.ts'
import { grownRow } from './grown.ts'
import { type CellOf, type StopMark, TRAITS, type TranscriptCell } from './kinds.ts'
import { reuseCells } from './reuse.ts'
import { toolRowForApproval } from './toolRows.ts'

/** All but `rows` and `entries` must stay the same objects while a reply streams, or each word builds everything anew. */
export interface TranscriptInputs {
  rows: readonly TranscriptEntry[]
  /** By the last entry of each turn that was stopped. */
  stoppedAfter: ReadonlyMap<string, StopMark>
  /** Entries that make no cell. */
  hidden: ReadonlySet<string>
  at(entryId: string): string | null
  /** The approval that stands above the composer instead. */
  bandApprovalId: string | null
  /** How long each finished turn took. */
  finished: ReadonlyMap<string, number | null>
  /** By turn: whether the person wants to see its steps. */
  opened: ReadonlyMap<string, boolean>
  /** Whether they see the steps of the other turns. */
  verbose: boolean
  entries: ThreadState['entries']
  approvals: ThreadState['approvals']
}

export interface TranscriptModel extends Omit<TranscriptInputs, 'entries'> {
  cells: readonly TranscriptCell[]
  /** Their ids. The same array for as long as no cell comes or goes. */
  order: readonly string[]
  /** Turns whose work line says how long they took. */
  summarised: ReadonlySet<string>
  lastReply: string | null
  latestPrompt: CellOf<'person'> | null
  /** What the arrow keys go through. */
  messageCells: readonly { id: string; index: number }[]
}

export const isMessageCell = ({ kind }: TranscriptCell) => TRAITS[kind].said === true

export function buildTranscriptModel(previous: TranscriptModel | null, inputs: TranscriptInputs): TranscriptModel {
  const streamed = previous && withMoreText(previous, inputs)
  if (streamed) return streamed

  const { entries, ...kept } = inputs
  const { rows, stoppedAfter, hidden, finished, opened, verbose, at, bandApprovalId } = inputs
  const grouped = groupTranscriptCells(rows, entries, stoppedAfter, hidden)
  const folded = foldFinishedTurns(
    grouped,
    finished,
    (turnId) => opened.get(turnId) ?? verbose,
    (cell) => turnOfCell(cell, inputs),
  )
  const made = withoutBandCall(insertDaySeparators(folded, at), bandApprovalId)
  const cells = previous ? reuseCells(previous.cells, made) : made
  const ids = cells.map(({ id }) => id)
  const order = previous && sameItems(previous.order, ids) ? previous.order : ids
  return { ...kept, cells, order, ...landmarksOf(cells) }
}

const surroundings = (of: Omit<TranscriptInputs, 'entries'>) => [
  of.stoppedAfter,
  of.hidden,
  of.at,
  of.bandApprovalId,
  of.finished,
  of.opened,
  of.verbose,
  of.approvals,
]

/** The model after nothing but one reply or thought has grown; null when more has happened. */
function withMoreText(previous: TranscriptModel, inputs: TranscriptInputs): TranscriptModel | null {
  const { rows } = inputs
  if (!sameItems(surroundings(previous), surroundings(inputs))) return null
  const row = grownRow(previous.rows, rows)?.row
  if (!row) return sameItems(previous.rows, rows) ? previous : null

  const at = previous.order.lastIndexOf(row.id)
  const cell = previous.cells[at]
  let grown: TranscriptCell
  if (row.kind === 'reply' && cell?.kind === 'reply') grown = { ...cell, row }
  else if (row.kind === 'reasoning' && cell?.kind === 'thinking') grown = { ...cell, row }
  else return null
  return { ...previous, rows, cells: previous.cells.with(at, grown) }
}

function turnOfCell(cell: TranscriptCell, { entries, approvals }: TranscriptInputs): string | null {
  if (cell.kind === 'tools') return cell.rows[0]!.item.turn_id
  const entry = entries.get(cell.id)
  if (entry?.kind === 'approval') return approvals.get(entry.approvalId)?.turnId ?? null
  return entry && 'turnId' in entry ? entry.turnId : null
}

/** The band says what it asks about, so the call needn't stand above it once more. */
function withoutBandCall(cells: readonly TranscriptCell[], approvalId: string | null): readonly TranscriptCell[] {
  if (approvalId === null) return cells
  const at = cells.findLastIndex((cell) => cell.kind === 'approval' && cell.row.approval.id === approvalId)
  const [call, asked] = [cells[at - 1], cells[at]]
  if (call?.kind !== 'tools' || asked?.kind !== 'approval' || call.rows.length !== 1) return cells
  return toolRowForApproval(call.rows, asked.row.approval) ? cells.toSpliced(at - 1, 1) : cells
}

function landmarksOf(cells: readonly TranscriptCell[]) {
  const summarised = new Set<string>()
  const messageCells: { id: string; index: number }[] = []
  let lastReply: string | null = null
  let latestPrompt: CellOf<'person'> | null = null
  for (const [index, cell] of cells.entries()) {
    if (cell.kind === 'work' && cell.durationMs !== null) summarised.add(cell.turnId)
    if (cell.kind === 'reply') lastReply = cell.id
    if (cell.kind === 'person') latestPrompt = cell
    if (isMessageCell(cell)) messageCells.push({ id: cell.id, index })
  }
  return { summarised, lastReply, latestPrompt, messageCells }
}
