/** A turn in plan mode has ended with a plan: what it says in one line. */
import { turnOfEntry } from '#renderer/composer/sending/stoppedMarks.ts'
import { cutAt } from '#renderer/composer/status/statusRules.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'

/**
 * The outer repeat takes off nested marks: "> - 2) Quoted" becomes "Quoted". Each mark needs a
 * blank after it, so "-5 degrees" stays whole.
 */
const leadingMarks = /^(?:\s*(?:#{1,6}\s|>|[-*+]\s|\d+[.)]\s))+/

export function recapOf(text: string): string | null {
  const line = text
    .split('\n')
    .map((line) => line.replace(leadingMarks, '').trim())
    .find(Boolean)
  return line ? cutAt(line, 160) : null
}

export function planNextStep(state: ThreadState): { turnId: string; recap: string } | null {
  if (state.conversationId !== null || state.mode !== 'plan' || state.activeTurnId !== null) return null
  const { all } = state.entries
  // `turnOfEntry` serves as the test too, so entries without a turn at the end are passed over.
  const turnId = turnOfEntry(all.findLast(turnOfEntry))
  if (turnId === null || state.turns.get(turnId)?.status !== 'completed') return null
  // The reply must be of that same last turn, or the plan of an earlier one would be offered
  // again.
  const reply = all.findLast(
    (entry) => entry.kind === 'reply' && entry.turnId === turnId && !entry.streaming && entry.text.trim() !== '',
  )
  const recap = reply?.kind === 'reply' ? recapOf(reply.text) : null
  return recap === null ? null : { turnId, recap }
}
