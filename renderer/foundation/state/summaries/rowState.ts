/** What a row of the list shows, once everything that is known of the conversation has had its say. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { RowState, VuzezMark, VuzezStateName } from '#renderer/foundation/thread/types.ts'
import type { ThreadSummary } from './summaries.ts'

/** How a conversation ended that the Vuzez watches: null once the person has seen it. */
export type RowEnding = 'ready' | 'blocked' | null

export const isTurnLive = (status: string | null | undefined) => status === 'in_progress' || status === 'queued'

type Summary = Pick<ThreadSummary, 'pendingAttention' | 'status'> | null | undefined

/**
 * `endedFailed` is about the last turn that this page has seen end: null when there was none. Without an `ending` the
 * Vuzez doesn't watch the conversation.
 */
export function rowStateFromSummary(
  state: VuzezStateName,
  endedFailed: boolean | null,
  summary: Summary,
  ending?: RowEnding,
): VuzezStateName {
  const corrected = state === 'resting' || state === 'ready' ? fromSummary(state, endedFailed, summary) : state
  if (ending === undefined || ['needs_you', 'running', 'stopping'].includes(corrected)) return corrected
  if (ending) return ending
  return corrected === 'ready' || corrected === 'blocked' ? 'resting' : corrected
}

function fromSummary(state: VuzezStateName, endedFailed: boolean | null, summary: Summary): VuzezStateName {
  if (endedFailed !== null) return endedFailed ? 'blocked' : state
  if (!summary) return state
  if (summary.pendingAttention > 0) return 'needs_you'
  if (isTurnLive(summary.status)) return 'running'
  return summary.status === 'failed' ? 'blocked' : state
}

const marks: Partial<Record<VuzezStateName, VuzezMark | null>> = {
  needs_you: 'lantern',
  running: 'live',
  blocked: 'danger',
  ready: 'ready',
  resting: null,
}

export function rowStateOf(state: VuzezStateName): RowState {
  return { state, mark: marks[state] ?? null, word: translate(`state.${state}`) }
}

/** The very same record while the state stays. */
export function withSummaryRowState(
  row: RowState,
  endedFailed: boolean | null,
  summary: Summary,
  ending?: RowEnding,
): RowState {
  const state = rowStateFromSummary(row.state, endedFailed, summary, ending)
  return state === row.state ? row : rowStateOf(state)
}
