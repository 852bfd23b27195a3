/** When the work of a shared conversation can become a draft pull request. */
import type { ConversationHandle } from '#renderer/foundation/state/useConversation.ts'
import { isLive, toolCategory } from '#renderer/foundation/thread/tools.ts'
import type { PullRequestView, ThreadView, TranscriptEntry } from '#renderer/foundation/thread/types.ts'

/**
 * A command counts like a write, since it may have changed files. A call that is still live
 * doesn't count yet, nor does one without a category.
 */
const mayHaveChanged = (row: TranscriptEntry) =>
  row.kind === 'tool' && !isLive(row.item) && ['write', 'run'].includes(toolCategory(row.item) ?? '')

export const hasPublishableWork = ({ agents, transcript }: ThreadView): boolean =>
  agents.some(({ result }) => result) || transcript.some(mayHaveChanged)

export function canPublishDraftPr(
  { meta, state, view }: ConversationHandle,
  pr: PullRequestView | null,
  hasRepository: boolean,
): boolean {
  if (meta.conversationId === null || state.activeTurnId !== null || pr || !hasRepository) return false
  // The person's own entry among the people goes before `meta.role`, so an owner who has since
  // become something else can't publish.
  const role = view.people.find(({ you }) => you)?.role ?? meta.role
  return role === 'owner' && hasPublishableWork(view)
}
