/** What has come of an agent, who started it, and the way to its changes. */
import { isPaneAvailable, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import { currentVuzezName } from '#renderer/foundation/slots.ts'
import { useApp, useOpenPane, useReviewTarget } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { changesSummary } from '#renderer/foundation/thread/agentView.ts'
import type { AgentView, ChangedFile } from '#renderer/foundation/thread/types.ts'
import { rememberReviewScope } from '#renderer/shell/stores/review.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'

export interface AgentResult {
  agent: AgentView
  startedBy: string | null
  /** Null where there is no review. */
  openReview: (() => void) | null
}

/** Who has told no changes of its own, and so answers for those of the folder. What a worker does is its mission's. */
export const answersForFolder = (agents: readonly AgentView[]): AgentView | undefined =>
  agents.find(
    ({ state, cloud, changes, parentRunId }) => state === 'ready' && !cloud && !changes.length && !parentRunId,
  )

const none: readonly ChangedFile[] = []

export function useAgentResult(given: AgentView): AgentResult {
  const openPane = useOpenPane()
  const { set: setTarget } = useReviewTarget()
  const hasReview = isPaneAvailable('review', useInterfaceLayout())
  const files = useApp(({ changes }) => changes?.files ?? none)
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null) === true
  const threadId = useConversationPart(({ state }) => state.threadId)
  const forFolder = useConversationPart(({ view }) => answersForFolder(view.agents)?.key)
  const starter = useConversationPart(({ view }) => {
    const { parentRunId: parent } = given
    return parent && view.agents.find(({ runId, agentId }) => runId === parent || agentId === parent)?.title
  })

  // A specialist is at home in this conversation.
  const home = useConversationPart(({ id }) => id)
  const member = useCrew().crew.ossels.find(({ homeThreadId }) => homeThreadId === home)

  const hasFolder = !isShared && files.length > 0 && forFolder === given.key
  const primary = { action: 'review_changes', label: translate('action.review_changes') } as const
  const agent = hasFolder
    ? {
        ...given,
        result: { passed: null, pr: null, ...given.result, changed: changesSummary([...files]), primary },
      }
    : given
  const hasPatches = given.changes.some(({ patch, diff }) => patch ?? diff)
  // It worked in this folder: what it has changed can be read there.
  const isHere = hasFolder || (!isShared && !given.cloud && !hasPatches)

  function openReview() {
    if (isHere) {
      rememberReviewScope(threadId, 'working')
      const first = given.changes[0]
      setTarget(first ? { path: first.path } : null)
    } else {
      setTarget({ agentKey: given.key })
    }
    openWorkPane(openPane, 'review')
  }
  const name = starter || member?.name || currentVuzezName() || translate('vuzez.default_name')
  return {
    agent,
    startedBy: given.startedFrom ? null : translate('agent.started_by', { name }),
    openReview: hasReview ? openReview : null,
  }
}
