/** Where a changed file leads: to the editor, and to the review of what the conversation has done. */
import { useFileLinkOpener } from '#renderer/content/links/useOpeners.ts'
import { isPaneAvailable, layoutAllows, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { useOpenPane, useReviewTarget } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { rememberReviewScope } from '#renderer/shell/stores/review.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'

export interface Ways {
  /** Null where the window has no editor. */
  toEditor: ((path: string, line?: number | null) => void) | null
  /** Null where there is no review. Without a path it opens where it was left. */
  toReview: ((path?: string) => void) | null
}

export function useWays(): Ways {
  const { openFile } = useFileLinkOpener()
  const layout = useInterfaceLayout()
  const openPane = useOpenPane()
  const { set } = useReviewTarget()
  const threadId = useConversationPart(({ state }) => state.threadId)
  return {
    toEditor: layoutAllows('editor', layout) ? openFile : null,
    toReview: isPaneAvailable('review', layout)
      ? (path) => {
          // A file that was committed since stands nowhere else.
          rememberReviewScope(threadId, 'session')
          set(path === undefined ? null : { path })
          openWorkPane(openPane, 'review')
        }
      : null,
  }
}
