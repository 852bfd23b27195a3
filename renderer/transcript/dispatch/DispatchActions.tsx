import { type ReactNode, useMemo } from 'react'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AgentMessageRow, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PublishAgentButton } from '#renderer/transcript/publish/PublishButtons.tsx'
import styles from './dispatch.module.css'
import { isAgentLive } from './pieces.tsx'
import { AgentDetailSheet, type AgentResult, useHasPatches } from './slots.ts'
import type { AgentStop } from './useAgentStop.ts'

interface DispatchActionsProps {
  shown: AgentResult
  /** Null for who may not stop it. */
  stop: AgentStop | null
  onOpen(): void
}

export function DispatchActions({
  shown: { agent, workspace, openReview },
  stop,
  onOpen,
}: DispatchActionsProps): ReactNode {
  const hasPatches = useHasPatches(workspace ? null : agent.key)
  const isTurnActive = useConversationPart(({ state }) => state.activeTurnId !== null)
  const primary = agent.result?.primary
  return (
    <span className={styles.actions}>
      {isFilled(AgentDetailSheet) && (
        <Button data-size="compact" data-open-agent="" onClick={onOpen}>
          {translate('action.open_agent')}
        </Button>
      )}
      {stop && (
        <Button data-size="compact" loading={stop.pending} onClick={stop.run}>
          {translate('action.stop')}
        </Button>
      )}
      {primary && openReview && (
        <Button variant={hasPatches ? 'primary' : 'glass'} data-size="compact" onClick={openReview}>
          {primary.label}
        </Button>
      )}
      <PublishAgentButton running={isTurnActive || isAgentLive(agent)} agentKey={agent.key} primary={!hasPatches} />
    </span>
  )
}

interface DetailSheetProps {
  shown: AgentResult
  commands: ThreadCommands
  open: boolean
  onOpenChange(open: boolean): void
}

/** Follows the transcript, for what the agent says in it, only while it is open. */
export function DetailSheet({ shown: { agent, startedBy }, ...sheet }: DetailSheetProps): ReactNode {
  const rows = useConversationPart(({ view }) => (sheet.open ? view.transcript : null))
  const said = useMemo(
    () =>
      (rows ?? []).filter((row): row is AgentMessageRow => row.kind === 'agent_message' && row.agent.key === agent.key),
    [rows, agent.key],
  )
  return <AgentDetailSheet {...sheet} agent={agent} said={said} startedBy={startedBy} />
}
