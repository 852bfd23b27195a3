/** Speaks through the page's one voice, which is heard also while something covers the conversation. */
import { useEffect, useEffectEvent, useRef } from 'react'
import { needAnnouncement, questionAnnouncement, statusAnnouncement } from '#renderer/composer/status/announcements.ts'
import { playCue } from '#renderer/foundation/notices/sounds.ts'
import { useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'

/**
 * Without a registry entry for the id there is no store: the optional calls give undefined, and
 * nothing is subscribed.
 */
export function useAnnouncements(id: string): void {
  const store = useRegistry().get(id)?.conv.store
  useEffect(() => store?.subscribe((state, before) => announce(statusAnnouncement(before, state))), [store])

  // Who is asked: a question, or an agent. An approval goes before both.
  const asker = useConversationPart(({ view: { needsYou: need } }) => {
    // Reduced to an id, so the effect below runs when somebody else asks and not whenever needsYou
    // is a new object. With an approvalId set it is null, which leaves approvals to the second
    // effect.
    return need && need.approvalId === null ? (need.questionId ?? need.agentKey) : null
  }, id)
  const need = useConversationPart(({ view }) => view.needsYou, id)
  const tellNeed = useEffectEvent(() => need && announce(questionAnnouncement(need)))
  useEffect(() => {
    if (asker !== null) tellNeed()
  }, [asker])

  const approvals = useConversationPart(({ view }) => (view.needsYou ? view.approvals : null), id)
  const seen = useRef(new Set<string>())
  useEffect(() => {
    const fresh = approvals?.find((approval) => !seen.current.has(approval.id))
    if (!fresh) return
    // All that wait are marked, not only the one spoken: two that arrive together give one
    // announcement and one cue, and the second isn't spoken later.
    for (const approval of approvals ?? []) seen.current.add(approval.id)
    announce(needAnnouncement(fresh))
    playCue('needs_you')
  }, [approvals])
}
