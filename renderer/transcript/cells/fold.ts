/**
 * The steps of a finished turn stand behind one line, with the words that announced them. What went wrong stays in sight, and
 * what one can use.
 */
import { remembered } from '#renderer/foundation/thread/identity.ts'
import { execState } from '#renderer/foundation/thread/receipts.ts'
import { isToolRefused } from '#renderer/foundation/thread/titles.ts'
import { bringsApp, factOfCall, isLeftRunning, isTodoTool } from '#renderer/foundation/thread/tools.ts'
import type { ThreadState, ToolRow } from '#renderer/foundation/thread/types.ts'
import type { TranscriptCell } from './kinds.ts'

const endings = new Set(['completed', 'failed', 'interrupted', 'canceled', 'cancelled', 'budget_exhausted'])

export function finishedTurnDurations(
  turns: ThreadState['turns'],
  activeTurnId: string | null,
): ReadonlyMap<string, number | null> {
  const finished = new Map<string, number | null>()
  for (const { id, status, durationMs } of turns.values()) {
    if (id !== activeTurnId && endings.has(status)) finished.set(id, durationMs)
  }
  return finished
}

const stepKinds = new Set(['tool_call', 'command_execution', 'file_change'])

const outcomeOf = remembered(({ item, autoReviewBlock }: ToolRow) => {
  const { state } = execState(item)
  const stopped = autoReviewBlock !== undefined || state === 'blocked'
  // One that was taken back was in nobody's way.
  const blocked = stopped || (state !== 'stopped' && isToolRefused(item))
  // An app, a server that runs on, something that the person is asked to keep.
  const isUsed = bringsApp(item) || isLeftRunning(item) || factOfCall(item) !== null
  // Making room is no step of the turn at whose end it stands, and nothing else tells of it.
  const staysInSight = stopped || state === 'failed' || item.kind === 'context_compaction' || isUsed
  return { blocked, failed: !blocked && state === 'failed', staysInSight }
})

interface Work {
  /** The line stands before this cell. */
  first: TranscriptCell
  blocked: number
  failed: number
  labels: string[]
}

export function foldFinishedTurns(
  cells: readonly TranscriptCell[],
  finished: ReadonlyMap<string, number | null>,
  isOpen: (turnId: string) => boolean,
  turnOf: (cell: TranscriptCell) => string | null,
): readonly TranscriptCell[] {
  const announcements = announcementsIn(cells, turnOf)
  const works = workByTurn(cells, finished, announcements)
  if (!works.size) return cells

  const folded: TranscriptCell[] = []
  for (const cell of cells) {
    const isStep = cell.kind === 'tools' || cell.kind === 'approval' || announcements.has(cell)
    const turnId = isStep ? turnOf(cell) : null
    const work = turnId === null ? undefined : works.get(turnId)
    if (turnId === null || !work) {
      folded.push(cell)
      continue
    }
    const open = isOpen(turnId)
    if (cell === work.first) {
      const { blocked, failed, labels } = work
      const counts = { durationMs: finished.get(turnId) ?? null, steps: labels.length, blocked, failed }
      folded.push({ kind: 'work', id: `work:${turnId}`, turnId, ...counts, open, labels: labels.join('\n') })
    }
    if (open || staysInSight(cell)) folded.push(cell)
  }
  return folded
}

const longestRemark = 300

/**
 * A few words before a step: the last ones of the turn say what came of it. What follows words that the person has said in
 * mid-work is an answer to them, and stays.
 */
function announcementsIn(cells: readonly TranscriptCell[], turnOf: (cell: TranscriptCell) => string | null) {
  const found = new Set<TranscriptCell>()
  /** Turns whose last words were seen, from the end. */
  const answered = new Set<string | null>()
  for (let at = cells.length - 1; at >= 0; at--) {
    const cell = cells[at]!
    if (cell.kind !== 'reply') continue
    const turn = turnOf(cell)
    const [earlier, before, next] = [cells[at - 2], cells[at - 1], cells[at + 1]]
    const isAnswer = before?.kind === 'person' && earlier && turnOf(earlier) === turn
    const isRemark = cell.row.text.length <= longestRemark && !cell.row.text.trim().includes('\n')
    // The list of tasks may be brought up to date behind the answer.
    const hasStep = next?.kind === 'tools' && !next.rows.every(({ item }) => isTodoTool(item.metadata?.tool_name))
    if (answered.has(turn) && hasStep && isRemark && !isAnswer) found.add(cell)
    answered.add(turn)
  }
  return found
}

function workByTurn(
  cells: readonly TranscriptCell[],
  finished: ReadonlyMap<string, unknown>,
  announcements: ReadonlySet<TranscriptCell>,
): Map<string, Work> {
  const works = new Map<string, Work>()
  for (const [at, cell] of cells.entries()) {
    if (cell.kind !== 'tools') continue
    const turnId = cell.rows[0]!.item.turn_id
    if (!finished.has(turnId)) continue
    for (const row of cell.rows) {
      if (!stepKinds.has(row.item.kind)) continue
      const before = cells[at - 1]
      const first = before && announcements.has(before) ? before : cell
      const work = works.get(turnId) ?? { first, blocked: 0, failed: 0, labels: [] }
      works.set(turnId, work)
      const { blocked, failed } = outcomeOf(row)
      if (blocked) work.blocked++
      if (failed) work.failed++
      work.labels.push(row.receipt.label)
    }
  }
  return works
}

function staysInSight(cell: TranscriptCell): boolean {
  if (cell.kind === 'tools') return cell.rows.some((row) => outcomeOf(row).staysInSight)
  if (cell.kind === 'reply') return false
  return cell.kind !== 'approval' || cell.row.approval.state !== 'allowed'
}
