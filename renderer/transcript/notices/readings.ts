/** What the status line reads off a conversation: what the person must do, and what a running turn is at. */
import { formatDuration } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { approvalView } from '#renderer/foundation/thread/approvalView.ts'
import { isQuestionItem } from '#renderer/foundation/thread/questions.ts'
import { liveLabel } from '#renderer/foundation/thread/receiptsSteps.ts'
import { isLive } from '#renderer/foundation/thread/tools.ts'
import type { ThreadState, ThreadView, ToolRow } from '#renderer/foundation/thread/types.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { parseRetryLine, type RetryLine } from '#renderer/transcript/cells/statusLines.ts'

export interface NeedsYouSummary {
  kind: 'approval' | 'answer'
  what: string | null
  /** Milliseconds since the epoch. */
  since: number | null
}

export function entryTime({ entries }: ThreadState, { id }: { id: string }): number | null {
  const entry = entries.get(id)
  const time = entry && 'at' in entry && entry.at ? new Date(entry.at).getTime() : Number.NaN
  return Number.isFinite(time) ? time : null
}

/** Those of the last turn that made any, the newest first. This is asked at every word, so it never goes through them all. */
function latestCalls(transcript: ThreadView['transcript']): ToolRow[] {
  const calls: ToolRow[] = []
  for (let at = transcript.length - 1; at >= 0; at--) {
    const row = transcript[at]!
    if (row.kind !== 'tool') continue
    if (calls[0] && calls[0].item.turn_id !== row.item.turn_id) break
    calls.push(row)
  }
  return calls
}

export function needsYouSummary(
  { needsYou, transcript }: ThreadView,
  state: ThreadState,
  asksQuestion: (item: EngineItem) => boolean = isQuestionItem,
): NeedsYouSummary | null {
  if (needsYou?.approvalId) {
    const approval = state.approvals.get(needsYou.approvalId)
    const isCommand = approval && approvalView(state, approval).command?.trim()
    const what = translate(isCommand ? 'statusline.approve_command' : 'statusline.approve_action')
    return { kind: 'approval', what, since: needsYou.since }
  }
  const asking = latestCalls(transcript).find(({ item }) => isLive(item) && asksQuestion(item))
  if (asking || needsYou?.questionId) {
    const since = needsYou?.since ?? (asking ? entryTime(state, asking) : null)
    return { kind: 'answer', what: translate('statusline.answer_question'), since }
  }
  return needsYou?.agentKey ? { kind: 'answer', what: needsYou.what || null, since: needsYou.since } : null
}

/** Counts down in whole seconds; one that has begun counts in full. */
export function retryWaitText({ cause, waitMs }: RetryLine, at: string | null | undefined, now: number): string {
  const start = Date.parse(at ?? '')
  if (!cause || waitMs === null || Number.isNaN(start)) return translate('transcript.reconnecting')
  const secondsLeft = Math.max(0, Math.ceil((start + waitMs - now) / 1000))
  return translate(`provider.${cause}_wait`, { time: formatDuration(secondsLeft * 1000) })
}

/** "Thinking…" or "Reading notes.md…". How long until the next try stands in the transcript, and only there. */
export function turnCaption({ transcript }: ThreadView, activeTurnId: string | null): string | null {
  if (!activeTurnId) return null
  for (let at = transcript.length - 1; at >= 0; at--) {
    const row = transcript[at]!
    if (row.kind === 'reasoning' && row.streaming) return translate('transcript.live.thinking')
    if (row.kind !== 'tool') continue
    const { item } = row
    if (item.turn_id !== activeTurnId) break
    const isRetry = item.kind === 'status' && parseRetryLine(item.summary) !== null
    const label = !isRetry && item.status === 'in_progress' && liveLabel(item)
    if (label) return label
  }
  return null
}
