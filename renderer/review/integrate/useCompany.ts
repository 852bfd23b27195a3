/** Who else is at work in a folder that is to be put away. */
import type { EngineWorktree } from '#core/engine/git.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { hasOtherActiveThreadInWorktree } from '#renderer/foundation/threadActions/worktrees.ts'

export interface Company {
  /** Another conversation works there, too. */
  isShared: boolean
  /** The agent hasn't finished. */
  isWorking: boolean
}

export function useCompany(threadId: string, path: string): Company {
  const api = useHost(({ api }) => api)
  const isWorking = useConversationPart(({ state }) => state.activeTurnId !== null, threadId) ?? false
  const { rows } = useThreadSummaries(api, true)
  return { isShared: hasOtherActiveThreadInWorktree(rows.values(), threadId, path), isWorking }
}

/** Only the conversation goes: somebody else has made the folder, or needs it. */
export const keepsFolder = ({ managed, main }: EngineWorktree, { isShared }: Pick<Company, 'isShared'>): boolean =>
  !managed || main || isShared
