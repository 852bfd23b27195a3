/** Takes the person to what the conversation waits for: by the key for it, or because they came here for it. */
import { type RefObject, useEffect, useEffectEvent } from 'react'
import { closeFocusRequest } from '#renderer/composer/focus/focusReturn.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { registerActionHandler } from '#renderer/shell/actions/handlers.ts'
import { clearReveal, pendingReveal, useRevealNonce } from '#renderer/shell/stores/reveal.ts'
import type { DecisionBandHandle } from '#renderer/transcript/approvals/DecisionBand.tsx'
import type { TranscriptHandle } from '#renderer/transcript/list/types.ts'
import type { Facts } from './facts.ts'

interface Places {
  transcript: RefObject<TranscriptHandle | null>
  band: RefObject<DecisionBandHandle | null>
  bandApprovalId: string | null
}

export interface NeedFocus {
  approval(id: string): void
  question(id: string, skips?: boolean): void
}

export function useNeedFocus({ id, questionId }: Facts, { transcript, band, bandApprovalId }: Places): NeedFocus {
  const approvals = useConversationPart(({ view }) => view.approvals, id)
  const nonce = useRevealNonce()

  const focus: NeedFocus = {
    approval(approval) {
      if (approval !== bandApprovalId || !band.current?.focus()) transcript.current?.focusApproval(approval)
    },
    question: (question, skips) => transcript.current?.focusQuestion(question, skips),
  }

  const reveal = useEffectEvent(() => {
    const asked = pendingReveal(id)
    const approval = approvals?.find((waiting) => waiting.id === asked?.approvalId)
    const isQuestion = questionId !== null && asked?.questionId === questionId
    // What hasn't arrived yet may still come in time.
    if (!approval && !isQuestion) return
    clearReveal()
    // Whoever comes here for it isn't led on to the message box.
    closeFocusRequest()
    if (approval) focus.approval(approval.id)
    else if (questionId) focus.question(questionId, asked?.skips)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: each is a reason to look again
  useEffect(() => reveal(), [approvals, questionId, nonce])

  const first = approvals?.[0]?.id ?? null
  const answer = useEffectEvent(() => {
    if (first !== null) focus.approval(bandApprovalId ?? first)
    else if (questionId !== null) focus.question(questionId)
  })
  const isWaiting = first !== null || questionId !== null
  useEffect(() => (isWaiting ? registerActionHandler('app.answer', () => answer()) : undefined), [isWaiting])

  return focus
}
