/*
 * Gathers who is in the crew from three places: the specialists of the crew, the child sessions,
 * and the agents in the view of the open conversation. Specialists get their state from the
 * conversation that is their home. Agents are merged by key, so that one known from two places is
 * there once.
 */
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { agentsAtWork } from '#renderer/foundation/thread/agentView.ts'
import type { AgentState, PullRequestView } from '#renderer/foundation/thread/types.ts'
import { useChildSessions } from '#renderer/vuzez/crew/children.ts'
import { type CrewState, homeStateOf } from '#renderer/vuzez/crew/status.ts'

export interface SpecialistAtWork {
  one: VuzezIdentity
  state: CrewState
  word: string
}

export interface AgentAtWork {
  key: string
  /**
   * Null where there is no conversation to open; the section then ignores a press.
   */
  threadId: string | null
  title: string
  initiative: string | null
  state: AgentState
  started: boolean
  pr: PullRequestView | null
}

/** The specialists, and all agents that have been sent out. */
export function useCrewAtWork(): { specialists: SpecialistAtWork[]; agents: AgentAtWork[] } {
  const { crew } = useCrew()
  const conversations = useApp(({ conversations }) => conversations)
  const activeId = useApp(({ activeId }) => activeId)
  const children = useChildSessions()
  const here = useConversationPart(({ view }) => view.agents) ?? []

  // The children go in first and the open conversation's agents after them, so under an equal key
  // the latter win with their fresher view. A replaced entry keeps its place in the Map, and so
  // the order of the list doesn't jump.
  const agents = new Map<string, AgentAtWork>(children.map((child) => [child.key, child]))
  for (const { key: agent, title, initiative, state, started, pr } of agentsAtWork(here)) {
    // The conversation's id is part of the key, as the agent's key alone need not be unique across
    // conversations.
    const key = `subagent:${activeId}:${agent}`
    if (started) agents.set(key, { key, threadId: activeId, title, initiative, state, started, pr })
  }
  return {
    specialists: crew.ossels.map((one) => ({ one, ...homeStateOf(conversations, one.homeThreadId) })),
    agents: [...agents.values()],
  }
}
