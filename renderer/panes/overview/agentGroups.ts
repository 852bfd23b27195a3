/** The agents of a conversation, sorted by what the person has to do about them. */
import { agentsAtWork, withoutFormerTries } from '#renderer/foundation/thread/agentView.ts'
import type { AgentState, AgentView } from '#renderer/foundation/thread/types.ts'
import { type AgentBucketGroup, bucketAgentsByInitiative, stateOfAgent } from '#renderer/transcript/agents/buckets.ts'
import { agentDetail } from '#renderer/transcript/agents/agentDetail.ts'
import type { SessionSummary } from '#renderer/transcript/agents/sessions.ts'
import { answersForFolder } from '#renderer/transcript/agents/useAgentResult.ts'

/** Those that agents have started themselves, below who has. Only roots that have started any. */
export function linkedAgentTree(agents: readonly AgentView[], now: number): SessionSummary[] {
  const byId = new Map<string, AgentView>()
  for (const agent of agents) byId.set(agent.runId ?? agent.key, agent)
  for (const agent of agents) {
    for (const id of [agent.agentId, agent.key]) if (id && !byId.has(id)) byId.set(id, agent)
  }
  const parents = new Map<AgentView, AgentView>()
  for (const agent of agents) {
    const parent = byId.get(agent.parentRunId ?? '')
    let above: AgentView | undefined = parent
    while (above && above !== agent) above = parents.get(above)
    // It would be its own ancestor.
    if (parent && above !== agent) parents.set(agent, parent)
  }
  const summaryOf = (agent: AgentView): SessionSummary => ({
    ...{ id: agent.key, title: agent.title, state: stateOfAgent[agent.state], cloud: agent.cloud },
    agent: { state: agent.state, word: agent.word },
    detail: [agent.fleetRole, agentDetail(agent, now)].filter(Boolean).join(' · ') || null,
    started: agents.filter((one) => parents.get(one) === agent).map(summaryOf),
  })
  return agents
    .filter((agent) => !parents.has(agent))
    .map(summaryOf)
    .filter(({ started }) => started!.length > 0)
}

const idsIn = ({ id, started = [] }: SessionSummary): string[] => [id, ...started.flatMap(idsIn)]

export interface OverviewAgents {
  /** They wait for the person, or have failed. */
  blocked: readonly AgentView[]
  /** Something has come of them that the person can look at. */
  ready: readonly AgentView[]
  linked: readonly SessionSummary[]
  rollups: readonly AgentBucketGroup<AgentView>[]
  /** They haven't begun. */
  remaining: readonly AgentView[]
  /** Of all but the first two. */
  count: number
}

const stuck: readonly AgentState[] = ['needs_you', 'blocked', 'unconfirmed']

export function groupOverviewAgents(
  agents: readonly AgentView[],
  now: number,
  { hasWorkspaceChanges, expanded }: { hasWorkspaceChanges: boolean; expanded: ReadonlySet<string> },
): OverviewAgents {
  const all = withoutFormerTries(agents)
  const forFolder = hasWorkspaceChanges ? answersForFolder(all)?.key : undefined
  const blocked = all.filter(({ state }) => stuck.includes(state))
  const ready = all.filter(
    ({ key, state, result, pr }) => !stuck.includes(state) && (key === forFolder || result?.primary || pr?.url),
  )
  const elsewhere = new Set([...blocked, ...ready].map(({ key }) => key))
  const atWork = agentsAtWork(all)
  const inMissions = new Set(atWork.flatMap(({ key, initiative }) => (initiative === null ? [] : key)))
  const others = atWork.filter(({ key }) => !inMissions.has(key))
  const linked = linkedAgentTree(others, now).filter((root) => idsIn(root).some((id) => !elsewhere.has(id)))
  const inTrees = new Set(linked.flatMap(idsIn))
  const pool = atWork.filter(({ key }) => !elsewhere.has(key) && !inTrees.has(key))
  return {
    ...{ blocked, ready, linked },
    rollups: bucketAgentsByInitiative(pool, { expandedGroups: expanded }),
    remaining: pool.filter(({ started }) => !started),
    count: inTrees.size + pool.length,
  }
}
