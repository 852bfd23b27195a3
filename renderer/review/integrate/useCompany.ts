/** Who else is at work in a folder that is to be put away. */
import type { EngineWorktree } from '#core/engine/git.ts'
import { LIVE_AGENT_STATES } from '#renderer/foundation/persona/look.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { type ConversationHandle, useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { hasOtherActiveThreadInWorktree } from '#renderer/foundation/threadActions/worktrees.ts'

export interface Company {
  /** Another conversation works there, too. */
  isShared: boolean
  /** The agent hasn't finished, or those whom it has sent out. */
  isWorking: boolean
}

/** A mission whose worker waits for the person is at work; one that waits itself is paused. */
const isAtWork = ({ state, view }: ConversationHandle) =>
  state.activeTurnId !== null ||
  view.agents.some((agent) => LIVE_AGENT_STATES.has(agent.state) && agent.state !== 'needs_you')

export function useCompany(threadId: string, path: string): Company {
  const api = useHost(({ api }) => api)
  const isWorking = useConversationPart(isAtWork, threadId) ?? false
  const { rows } = useThreadSummaries(api, true)
  return { isShared: hasOtherActiveThreadInWorktree(rows.values(), threadId, path), isWorking }
}

/** Only the conversation goes: somebody else has made the folder, or needs it. */
export const keepsFolder = ({ managed, main }: EngineWorktree, { isShared }: Pick<Company, 'isShared'>): boolean =>
  !managed || main || isShared
