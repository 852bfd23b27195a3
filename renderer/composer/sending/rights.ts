/** What the person may do in a conversation. */
import type { ConversationListing } from '#renderer/foundation/state/list/listings.ts'
import type { ConversationHandle } from '#renderer/foundation/state/useConversation.ts'
import { parseExecutor } from '#renderer/foundation/state/summaries/executor.ts'
import { canStopTurn, mayApprove } from '#renderer/foundation/thread/permissions.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'

export interface Rights {
  /** The platform holds it, not this computer's Engine. */
  shared: boolean
  /** Shared, but nobody else was ever invited: the person may do all that they may at home. */
  solo: boolean
  owner: boolean
  /** Approvals and questions. */
  canAnswer: boolean
  canSend: boolean
  /** Steering and stopping the running turn. */
  canControlTurn: boolean
}

export function rightsOf(state: ThreadState, meta: ConversationListing): Rights {
  const shared = meta.conversationId !== null
  const solo = shared && (state.membershipRevision ?? meta.membershipRevision) === 0
  const role = state.people.get(state.me ?? '')?.role ?? meta.role ?? undefined
  const isAlone = !shared || solo
  return {
    shared,
    solo,
    owner: isAlone || role === 'owner',
    canAnswer: isAlone || mayApprove(role),
    canSend: isAlone || mayApprove(role) || role === 'member',
    canControlTurn: isAlone || canStopTurn(state, role),
  }
}

/** Its owner, and who has asked for the agent. */
export function mayStopAgent({ state, meta }: Pick<ConversationHandle, 'state' | 'meta'>, key: string): boolean {
  const agent = state.agents.get(key)
  const requester = agent?.dispatch?.requester ?? agent?.requester
  return rightsOf(state, meta).owner || (Boolean(requester) && requester?.id === state.me)
}

/** An agent from outside does the work, by the word of the list or of the conversation itself. */
export const isAgentConversation = ({ executor }: ThreadState, { agent }: ConversationListing): boolean =>
  agent || parseExecutor(executor) !== null
