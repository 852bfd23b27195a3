/** The board beside a conversation, with what the window knows. */
import { type ReactNode, useMemo, useState } from 'react'
import { useFleetRuns } from '#renderer/foundation/fleet/runs.ts'
import { subagentRunOf } from '#renderer/foundation/fleet/work.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { type ConversationHandle, useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { buildWorkerRows } from '#renderer/foundation/state/workers/rows.ts'
import { useSessionThread } from '#renderer/shell/frame/rightPanel.tsx'
import { ScopedFleetBoard } from './ScopedFleetBoard.tsx'

/** Whom the conversation has sent out, and how each stands. They are others with every call of a tool. */
const agentsOf = ({ state }: ConversationHandle) => state.agents

/**
 * Gathers missions, agent runs and conversations for the open thread and hands them to the board.
 * Two counters drive the reading: `refreshes` for what the person asks for, `agentSeq` for what
 * the agents do.
 */
export function SessionFleetBoard(): ReactNode {
  const api = useHost(({ api }) => api)
  const scratch = useHost(({ state }) => state.scratchFolder)
  const conversations = useApp(({ conversations }) => conversations)
  const homeId = useApp(({ homeId }) => homeId)
  const openResumed = useApp(({ openResumed }) => openResumed)
  const thread = useSessionThread()
  const [refreshes, setRefreshes] = useState(0)
  const agentSeq = useCountOf(useConversationPart(agentsOf))
  // Neither count ever falls, so the sum changes whenever one of them rises: 2 and 5 give 7, then
  // 3 and 5 give 8. The board gets the two apart, so it can tell an agent's step from a full
  // refresh.
  const seq = refreshes + agentSeq
  const { rows: index, reload } = useThreadSummaries(api, false)
  const { runs } = useFleetRuns(seq, thread)
  // Without a thread there is no `thread_id` to ask with, so null stands in place of the request.
  const { data: agentRuns } = usePolledEngineResource(
    'GET /v1/agent-runs',
    thread === null ? null : { query: { thread_id: thread } },
    { seq, view: ({ runs }) => runs.map(subagentRunOf) },
  )
  // Kept until one of its four sources is another, so a mere change of a counter doesn't build the
  // rows again.
  const rows = useMemo(
    () => buildWorkerRows({ conversations, homeId, index, scratch: scratch ?? null }),
    [conversations, homeId, index, scratch],
  )
  return (
    <ScopedFleetBoard
      compact
      activeThreadId={thread}
      coordinatorThreadId={thread}
      fleetRuns={runs ?? []}
      agentRuns={agentRuns ?? []}
      rows={rows}
      refreshSeq={refreshes}
      agentSeq={agentSeq}
      onOpenSession={(id) => openResumed(id, null)}
      onRefresh={() => {
        // The higher number reaches the missions and agent runs through `seq`, and the board
        // through `refreshSeq`. The thread summaries don't take that number, so they are reloaded
        // by hand.
        setRefreshes((count) => count + 1)
        void reload()
      }}
    />
  )
}

/** How often it has become another thing. */
function useCountOf(thing: unknown): number {
  // Compares by identity and starts at 0: A, A, B, A gives 0, 0, 1, 2. State is set while
  // rendering, so React renders again at once with the new count, before the children see the old
  // one. The comparison is what ends that loop.
  const [seen, setSeen] = useState({ thing, count: 0 })
  if (seen.thing !== thing) setSeen({ thing, count: seen.count + 1 })
  return seen.count
}
