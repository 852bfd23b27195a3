/** What a conversation has changed, with those that it has sent out, or one of these alone. */
import { useEffect, useMemo, useReducer } from 'react'
import type { FileChange } from '#core/engine/agentRuns.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { type ConversationHandle, useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import type { ChangedFile } from '#renderer/foundation/thread/viewTypes.ts'
import { changeCallsOf, mergeCallChanges, reportedEditPaths, withAgentChanges } from './calls.ts'
import { captureCallChanges, forgetUnavailable, readCaptures } from '#renderer/transcript/changes/captures.ts'
import { noChanges, type ChangeSource, type ReviewFile } from './types.ts'

const pendingMs = 1500
const longestInline = 524_288

const calls = ({ state }: ConversationHandle) => changeCallsOf(state.entries)
const folder = ({ state }: ConversationHandle) => state.workspace
const thread = ({ state }: ConversationHandle) => (state.conversationId ? null : state.threadId)
const agents = ({ view }: ConversationHandle) => view.agents
const told = ({ view }: ConversationHandle) => view.overview.sections.changes?.files ?? null

/** As the one who made it has described it. There is no file to look it up in. */
const described = ({ path, added, removed, patch }: FileChange | ChangedFile): ReviewFile => ({
  ...{ path, added: added ?? null, removed: removed ?? null, oldPath: null, status: null, revision: null },
  patches: patch && patch.length <= longestInline ? [patch] : null,
  truncated: false,
})

/** `agentKey`: of that agent, if the conversation has it. */
export function useSessionChanges(agentKey: string | null): ChangeSource {
  const captured = useCaptured()
  const isShared = useConversationPart(thread) === null
  const shared = useConversationPart(told)
  const all = useConversationPart(agents)
  const agent = all?.find(({ key }) => key === agentKey)
  return useMemo(() => {
    if (agent) return { ...noChanges, local: false, title: agent.title, files: agent.changes.map(described) }
    if (isShared) return { ...noChanges, local: false, files: (shared ?? []).map(described) }
    return { ...captured, files: withAgentChanges(captured.files, all ?? []) }
  }, [agent, isShared, shared, captured, all])
}

function useCaptured(): ChangeSource {
  const api = useHost(({ api }) => api)
  const threadId = useConversationPart(thread)
  const root = useConversationPart(folder)
  const all = useConversationPart(calls)
  /** Counts the answers, and the times that the person wants to know again. */
  const [answers, noteAnswer] = useReducer((count: number) => count + 1, 0)
  const [tries, tryAgain] = useReducer((count: number) => count + 1, 0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: asked for again, it asks again
  useEffect(() => {
    if (!threadId || !all) return
    let isOver = false
    let timer: ReturnType<typeof setTimeout> | undefined
    const look = async () => {
      const isPending = await captureCallChanges(api, threadId, all)
      if (isOver) return
      noteAnswer()
      if (isPending) timer = setTimeout(look, pendingMs)
    }
    void look()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [api, threadId, all, tries])

  // biome-ignore lint/correctness/useExhaustiveDependencies: what was read lies beside the component
  return useMemo(() => {
    if (!threadId || !all) return noChanges
    const found = readCaptures(api, threadId, all)
    const captures = found.filter((changes) => changes !== null)
    const missed = all.filter((_, at) => found[at]?.state === 'unavailable')
    // What else than a file's change can't be bounded is none the person could do anything about.
    const isUnknown = missed.some((call) => {
      const isUnbounded = found[all.indexOf(call)]?.reason === 'call_not_bounded'
      return call.reported === null && (call.isWrite || !isUnbounded)
    })
    const reports = missed.filter(({ reported }) => reported !== null)
    return {
      ...noChanges,
      files: mergeCallChanges(captures),
      loading: found.some((changes) => changes === null || changes.state === 'pending'),
      unavailable: isUnknown,
      truncated: captures.some(({ truncated }) => truncated === true),
      reportedEdits: reports.length > 0 ? reportedEditPaths(reports, root) : null,
      retry() {
        forgetUnavailable(api, threadId)
        tryAgain()
      },
    }
  }, [api, threadId, root, all, answers, tries])
}
