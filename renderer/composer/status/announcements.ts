/** What a screen reader hears of a conversation. The transcript itself never speaks. */
import { joinPairs } from '#renderer/composer/header/placeLabel.ts'
import { firstLineOf } from '#renderer/composer/sending/takeBack.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { redactCommand } from '#renderer/content/display/redactCommand.ts'
import { plainText } from '#renderer/content/plainText/plainText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { approvalView } from '#renderer/foundation/thread/approvalView.ts'
import type { ApprovalView, NeedsYou, ThreadState } from '#renderer/foundation/thread/types.ts'
import { cutAt } from './statusRules.ts'

const longestSubject = 200
const longestReply = 300
/** Enough Markdown for that many letters, however long the reply is. */
const readOfReply = 4000

const subjectOf = (text: string | null, redact = redactCredentials) =>
  cutAt(firstLineOf(redact(text ?? '')), longestSubject)

export function needAnnouncement({ needs, command, path, summary }: ApprovalView): string {
  const need = translate('state.with', { state: translate('state.needs_you'), what: needs })
  return joinPairs([need, command === null ? subjectOf(path ?? summary) : subjectOf(command, redactCommand)])
}

/** Of a question, or of an agent that has one. */
export const questionAnnouncement = ({ text, question }: NeedsYou): string =>
  joinPairs([text, subjectOf(question?.text ?? null)])

/** What has been decided, has begun or has ended between two states. Empty for nothing. */
export function statusAnnouncement(before: ThreadState, state: ThreadState): string {
  const parts = state.approvals === before.approvals ? [] : decisions(before, state)
  const [turn, turnBefore] = [state.activeTurnId, before.activeTurnId]
  if (turn !== null && turn !== turnBefore) parts.push(translate('state.running'))
  else if (turn === null && turnBefore !== null) parts.push(...ending(state, turnBefore))
  return parts.filter(Boolean).join('. ')
}

function decisions(before: ThreadState, state: ThreadState): string[] {
  return [...state.approvals.values()].flatMap((approval) => {
    const isDecided = ['allowed', 'denied', 'timed_out'].includes(approval.state) && !approval.auto
    if (!isDecided || before.approvals.get(approval.id)?.state !== 'waiting') return []
    const { status, command, path, heading } = approvalView(state, approval, true)
    return status ? [joinPairs([status, subjectOf(command ?? path ?? heading)])] : []
  })
}

function ending({ turns, ended, entries }: ThreadState, turn: string): string[] {
  const told = ended?.turn === turn ? (ended.failed ? 'failed' : 'completed') : null
  const status = turns.get(turn)?.status ?? told
  if (status === null || ['queued', 'in_progress', 'running', 'pending'].includes(status)) return []
  if (status !== 'completed') return [translate(status === 'failed' ? 'state.blocked' : 'state.stopped')]
  const reply = entries.all.findLast((entry) => entry.kind === 'reply' && entry.turnId === turn)
  const words = reply?.kind === 'reply' ? plainText(reply.text.slice(0, readOfReply)) : ''
  return [translate('fleet.run.completed'), cutAt(words.replace(/\s+/g, ' ').trim(), longestReply)]
}
