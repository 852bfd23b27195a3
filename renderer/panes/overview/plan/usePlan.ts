/*
 * Polls the engine for a thread's plan and parses the answer; without a thread there is no request
 * to make.
 */
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { type PlanArtifact, parsePlanArtifact } from './planArtifact.ts'

/** It is another with each turn at most. */
export function usePlan(threadId: string | null): PlanArtifact | null {
  const turns = useConversationPart(({ state }) => state.turns.size) ?? 0
  const isRunning = useConversationPart(({ state }) => state.activeTurnId !== null) ?? false
  const asked = threadId === null ? null : { params: { id: threadId } }
  // `seq` differs between a running turn and the same one ended: with three turns it is 7, then 6.
  const options = { view: parsePlanArtifact, seq: turns * 2 + (isRunning ? 1 : 0), gap: 1000 }
  return usePolledEngineResource('GET /v1/threads/{id}/plan', asked, options).data
}
