import type { ReactNode } from 'react'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isAgentLive } from '#renderer/transcript/agents/pieces.tsx'
import type { AgentResult } from '#renderer/transcript/agents/useAgentResult.ts'
import { PublishAgentButton } from '#renderer/transcript/publish/PublishButtons.tsx'
import type { AgentStop } from './useAgentStop.ts'

interface AgentDoingsProps {
  /** Null for who may not stop it. */
  stop: AgentStop | null
  /** In a line, they are words among words. */
  folded: boolean
  onOpen(): void
}

/** What can be done with an agent at any time. */
export function AgentDoings({ stop, folded, onOpen }: AgentDoingsProps): ReactNode {
  const look = { variant: folded ? 'ghost' : 'glass', 'data-size': 'compact' } as const
  return (
    <>
      <Button {...look} data-open-agent="" onClick={onOpen}>
        {translate('action.open_agent')}
      </Button>
      {stop && (
        <Button {...look} loading={stop.pending} onClick={stop.run}>
          {translate('action.stop')}
        </Button>
      )}
    </>
  )
}

/** Where what has come of it leads. */
export function ResultActions({ agent, openReview }: AgentResult): ReactNode {
  const isTurnActive = useConversationPart(({ state }) => state.activeTurnId !== null)
  const primary = openReview && agent.result?.primary
  return (
    <>
      {primary && (
        <Button data-size="compact" onClick={openReview}>
          {primary.label}
        </Button>
      )}
      <PublishAgentButton running={isTurnActive || isAgentLive(agent)} agentKey={agent.key} primary={!primary} />
    </>
  )
}
