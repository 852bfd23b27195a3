import { formatDuration } from '#renderer/foundation/texts/formats.ts'
import { agentElapsedMs } from '#renderer/foundation/thread/agentView.ts'
import type { AgentView } from '#renderer/foundation/thread/types.ts'
import { isAgentLive } from './pieces.tsx'

const joined = (...parts: (string | null | false)[]) => parts.filter(Boolean).join(' · ') || null

/** Why it stands as it does and what it has used; else what it is at, and for how long. */
export function agentDetail(agent: AgentView, now: number): string | null {
  const told = joined(agent.reason, agent.usageText)
  if (told || !isAgentLive(agent)) return told
  const elapsed = agent.state === 'needs_you' ? null : agentElapsedMs(agent, now)
  return joined(agent.stepText, elapsed !== null && formatDuration(elapsed))
}
