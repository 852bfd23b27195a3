/** Approvals that can be answered without opening their conversation. */
import { searchConsentFor, THIRD_PARTY_SEARCH } from '#renderer/foundation/thread/commands/searchConsent.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import type { SessionRoster } from './types.ts'

/** The agent wants to search the web by way of another company: that is a question of yes or no. */
export function isAnswerableApproval(state: ThreadState, approvalId: string): boolean {
  const approval = state.approvals.get(approvalId)
  const isAsked = approval?.state === 'waiting' && approval.approvalKind === THIRD_PARTY_SEARCH
  return isAsked && searchConsentFor(state, approval) !== null
}

/** Which conversation each of them belongs to. */
export function answerableApprovals(
  registry: Pick<SessionRoster, 'get'>,
  conversations: readonly string[],
): Map<string, string> {
  const owners = new Map<string, string>()
  for (const id of conversations) {
    const state = registry.get(id)?.conv.store.getState()
    for (const approval of state?.approvals.keys() ?? []) {
      if (isAnswerableApproval(state!, approval)) owners.set(approval, id)
    }
  }
  return owners
}

/** Where a conversation works, if the handle is its own. */
export const conversationWorkspace = (
  handle: { id: string; state: Pick<ThreadState, 'workspace'> } | null,
  id: string | null,
): string | null => (handle?.id === id ? (handle?.state.workspace ?? null) : null)
