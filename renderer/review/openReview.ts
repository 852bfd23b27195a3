/** For other panes: leads to the review, at what they are about. */
import { useOpenPane, useReviewTarget } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { rememberReviewScope } from '#renderer/shell/stores/review.ts'
import { openWorkPane, type PaneSwitcher } from '#renderer/shell/stores/workPane.ts'

/** A changed file of the folder, whoever has changed it. */
export function useOpenReviewAt(): (path: string) => void {
  const openPane = useOpenPane()
  const { set } = useReviewTarget()
  const thread = useConversationPart(({ state }) => state.threadId)
  const isShared = useConversationPart(({ state }) => state.conversationId !== null) === true
  return (path) => {
    if (!isShared) rememberReviewScope(thread, 'working')
    set({ path })
    openWorkPane(openPane, 'review')
  }
}

/** All that the branch of a conversation has changed. */
export function showBranchReview(openPane: PaneSwitcher, threadId: string | null): void {
  rememberReviewScope(threadId, 'branch')
  openWorkPane(openPane, 'review')
}
