/** The model chip of the composer: who answers the next message, and the way to another one. */
import type { ReactNode } from 'react'
import { useThreadSettings } from '#renderer/composer/models/useThreadSettings.ts'
import type { EngineDefaults } from '#renderer/foundation/state/window/defaults.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { AgentThreadChip } from './AgentThreadChip.tsx'
import { ChoiceChip } from './ChoiceChip.tsx'

interface ModelChipProps {
  /** What new conversations begin with. */
  model: EngineDefaults | null
  /** An agent program may be chosen for the next conversation. */
  agents: boolean
}

export function ModelChip({ model, agents }: ModelChipProps): ReactNode {
  useLocale()
  const thread = useThreadSettings()
  if (thread?.agent) return <AgentThreadChip key={thread.threadId} thread={thread} agent={thread.agent} />
  return <ChoiceChip key={thread?.threadId ?? ''} thread={thread} config={model} hasAgents={agents && !thread} />
}
