import { isPaneAvailable, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { useOpenPane, useReviewTarget } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { rememberReviewScope } from '#renderer/shell/stores/review.ts'

/** Opens the review of what no commit holds, at a file if one is named. Null where there is no review. */
export function useOpenReview(): ((path?: string) => void) | null {
  const openPane = useOpenPane()
  const { set } = useReviewTarget()
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null)
  const threadId = useConversationPart(({ state }) => state.threadId)
  if (!isPaneAvailable('review', useInterfaceLayout())) return null
  return (path) => {
    if (!isShared) rememberReviewScope(threadId, 'working')
    set(path === undefined ? null : { path })
    openPane('review')
  }
}
