/** Small things that many pieces of a conversation show: a state in words, and who an agent is. */
import type { ReactNode } from 'react'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import { type VuzezIdentity, vuzezAssignmentKey } from '#renderer/foundation/notices/crewTypes.ts'
import { useVuzezStillOrReducedMotion } from '#renderer/foundation/page/look/useVuzezStill.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import type { AgentView, VuzezMark } from '#renderer/foundation/thread/types.ts'
import { AgentIcon } from '#renderer/kit/icons/icons.ts'
import { StatusLine, type StatusLineProps } from '#renderer/kit/styled/status/StatusLine.tsx'
import { Creature } from '#renderer/shell/slots.ts'
import styles from './marks.module.css'

/**
 * Translates a mark into the state that the status line draws. A mark of null has no entry here
 * and becomes 'resting' in MarkStatusLine.
 */
export const states = { live: 'running', ready: 'ready', lantern: 'needs-you', danger: 'blocked' } as const

interface MarkStatusLineProps extends Pick<StatusLineProps, 'word' | 'detail' | 'multiline' | 'className'> {
  mark: VuzezMark | null
}

export const MarkStatusLine = ({ mark, ...line }: MarkStatusLineProps): ReactNode => (
  <StatusLine {...line} state={mark ? states[mark] : 'resting'} />
)

/** The member of the crew who does this agent's work: whom the person has named for it, else who it works as. */
export function useAgentIdentity({ agentId, runId, key, profileId }: AgentView): VuzezIdentity | null {
  const { crew } = useCrew()
  const conversation = useApp(({ activeId }) => activeId ?? '')
  // The first id that exists names the agent: one with agentId null and runId 'run_1' is looked up
  // under 'run_1', and its key counts only when both are missing.
  const assigned = crew.assignments[vuzezAssignmentKey(conversation, agentId ?? runId ?? key)]
  // An assignment takes the place of the profile even when it leads nowhere: if the assigned id is
  // not in the crew, the result is null and profileId is not tried.
  return crew.ossels.find(({ id }) => id === (assigned ?? profileId)) ?? null
}

/**
 * While nothing fills the creature's slot, an icon stands in, at 16 pixels at most: a size of 24
 * gives 16, a size of 12 stays 12.
 */
const RestingCreature = ({ size, color }: { size: number; color?: string | undefined }) =>
  isFilled(Creature) ? <Creature size={size} color={color} restOnly /> : <AgentIcon size={Math.min(size, 16)} />

/**
 * Hidden from screen readers, so the name has to be said beside it. An agent without an identity
 * is drawn without a colour of its own.
 */
export function AgentAvatar({ agent, size = 24 }: { agent: AgentView; size?: number }): ReactNode {
  const identity = useAgentIdentity(agent)
  const still = useVuzezStillOrReducedMotion()
  return (
    <span
      aria-hidden
      className={styles.avatar}
      style={{ width: size, height: size }}
      data-state={agent.state}
      data-still={still ? '' : undefined}
    >
      <RestingCreature size={size} color={identity?.color} />
    </span>
  )
}

/** The Vuzez itself, where its name stands beside it. */
export const VuzezRestMark = ({ size = 20 }: { size?: number }): ReactNode => (
  <span aria-hidden className={styles.avatar} style={{ width: size, height: size }}>
    <RestingCreature size={size} />
  </span>
)

/**
 * With an identity the two parts are joined, as in 'Kelp · Tests'; without one the title stands
 * alone.
 */
export function AgentName({ agent, heading = false }: { agent: AgentView; heading?: boolean }): ReactNode {
  const identity = useAgentIdentity(agent)
  const title = heading ? agent.heading : agent.title
  return identity ? `${identity.name} · ${title}` : title
}
