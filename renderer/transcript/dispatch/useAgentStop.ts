/*
 * Sends stop requests for one agent and keeps what came of the last. Both run and retry go through
 * send, which ignores a call while its own request is pending and replaces the stored problem with
 * each outcome.
 */
import { useState } from 'react'
import type { CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { stopAgentRunOnce, useAgentStopPending } from '#renderer/transcript/agents/stops.ts'

export type AgentStop = ReturnType<typeof useAgentStop>

export function useAgentStop(commands: Pick<ThreadCommands, 'stopRun'>, agentKey: string) {
  const isPendingElsewhere = useAgentStopPending(commands, agentKey)
  const [isPending, setPending] = useState(false)
  const [problem, setProblem] = useState<CommandOutcome | null>(null)

  async function send(request: () => Promise<CommandOutcome>) {
    if (isPending) return
    setPending(true)
    const outcome = await request().finally(() => setPending(false))
    // Any other kind stays on show until a later outcome replaces it.
    setProblem(outcome.kind === 'stopped' || outcome.kind === 'stopping' ? null : outcome)
  }

  const again = problem?.retry
  return {
    pending: isPending || isPendingElsewhere,
    problem: problem?.message,
    run: () => void send(() => stopAgentRunOnce(commands, agentKey)),
    retry: again && (() => void send(again)),
  }
}
