/** The agents that a thread started: who they are, in which order they came, and what waits for the person. */
import type { AgentRun } from '#core/engine/agentRuns.ts'
import type { PersonRef } from '#core/records/open.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { removeEntry, upsertEntry } from './entries.ts'
import { without, withValue } from './state.ts'
import type { ThreadAgent, ThreadState } from './types.ts'

export const dispatchEntryId = (key: string) => `dispatch:${key}`

const terminal = new Set(['completed', 'failed', 'cancelled', 'interrupted', 'budget_exhausted'])
export const isTerminal = ({ status }: Pick<AgentRun, 'status'>) => terminal.has(status)

/** An agent that ran into a limit says either. */
export const isLimitStatus = (status: string | null | undefined) => status === 'budget_exhausted' || status === 'failed'

/** Why one has failed, in a line. It may name a command with a secret in it. */
export const reasonIn = (text: string) => redactCredentials(text.trim().split('\n', 1)[0]!.trim()) || null

export const newThreadAgent = (key: string, agentId: string | null): ThreadAgent => ({
  key,
  agentId,
  runId: null,
  operationKey: null,
  name: null,
  title: null,
  profileId: null,
  fleetRole: null,
  model: null,
  dispatch: null,
  requester: null,
  originTurnId: null,
  parentRunId: null,
  follows: null,
  spawnDepth: null,
  spawned: false,
  workerStatus: null,
  step: null,
  totalSteps: null,
  steps: [],
  startedAt: null,
  endedAt: null,
  lastAt: null,
  completed: null,
  stopping: false,
  stoppingBy: null,
  waiting: [],
  seen: [],
})

export const putAgent = (state: ThreadState, agent: ThreadAgent): ThreadState => ({
  ...state,
  agents: withValue(state.agents, agent.key, agent),
})

export function agentKeyOf({ agents }: ThreadState, agentId: string | null | undefined): string | null {
  if (!agentId) return null
  if (agents.get(agentId)?.agentId === agentId) return agentId
  for (const agent of agents.values()) if (agent.agentId === agentId) return agent.key
  return null
}

export function agentKeyOfRun(state: ThreadState, id: string | null | undefined): string | null {
  if (id) for (const agent of state.agents.values()) if (agent.runId === id) return agent.key
  return agentKeyOf(state, id)
}

/** The agent of that id. One that this page is starting under that name is it as well, and takes the id. */
export function ensureAgent(
  state: ThreadState,
  agentId: string,
  name: string | null | undefined,
): { state: ThreadState; key: string; agent: ThreadAgent } {
  const found = (state: ThreadState, key: string) => ({ state, key, agent: state.agents.get(key)! })
  const known = agentKeyOf(state, agentId)
  if (known) return found(state, known)
  for (const agent of name ? state.agents.values() : []) {
    if (agent.agentId === null && agent.name === name) return found(nameAgent(state, agent.key, agentId), agentId)
  }
  return found(putAgent(state, newThreadAgent(agentId, agentId)), agentId)
}

/** Gives an agent that this page started the id that the Engine gave it. */
export function nameAgent(state: ThreadState, key: string, agentId: string): ThreadState {
  const renamed = rekeyAgent(state, key, agentId)
  const agent = renamed.agents.get(agentId)
  return agent ? putAgent(renamed, { ...agent, agentId }) : renamed
}

/** Whatever named the agent by its old key names it by the new one, in the same place. */
export function rekeyAgent(state: ThreadState, oldKey: string, newKey: string): ThreadState {
  const agent = state.agents.get(oldKey)
  if (!agent || oldKey === newKey) return state
  const agents = new Map<string, ThreadAgent>()
  for (const [key, other] of state.agents) {
    if (key === oldKey) agents.set(newKey, { ...agent, key: newKey })
    else if (key !== newKey) agents.set(key, other)
  }
  const { activity, lastOutcome } = state
  const named = activity.some(({ agentKey }) => agentKey === oldKey)
  const next = {
    ...state,
    agents,
    activity: named ? activity.map((one) => (one.agentKey === oldKey ? { ...one, agentKey: newKey } : one)) : activity,
    lastOutcome: lastOutcome?.agentKey === oldKey ? { ...lastOutcome, agentKey: newKey } : lastOutcome,
  }
  const id = dispatchEntryId(oldKey)
  if (!next.entries.has(id)) return next
  return removeEntry(ensureDispatchEntry(next, newKey, id), id)
}

export function ensureDispatchEntry(state: ThreadState, key: string, anchor: string | null = null): ThreadState {
  const id = dispatchEntryId(key)
  return !state.entries.has(id) ? upsertEntry(state, { kind: 'dispatch', id, agentKey: key }, anchor) : state
}

export function removeAgent(state: ThreadState, key: string): ThreadState {
  const agents = without(state.agents, key)
  return removeEntry(agents === state.agents ? state : { ...state, agents }, dispatchEntryId(key))
}

/** Notes that the agent waits for the person's answer, or no longer does. */
export function setAgentWaiting(
  state: ThreadState,
  agentId: string | null,
  askId: string,
  waits: boolean,
): ThreadState {
  const agent = state.agents.get(agentKeyOf(state, agentId) ?? '')
  if (!agent || agent.waiting.includes(askId) === waits) return state
  const waiting = waits ? [...agent.waiting, askId] : agent.waiting.filter((id) => id !== askId)
  const goesOn = !waiting.length && agent.workerStatus === 'waiting_for_user'
  return putAgent(state, { ...agent, waiting, workerStatus: goesOn ? 'running' : agent.workerStatus })
}

export function markAgentStopping(state: ThreadState, runOrAgentId: string, by: PersonRef | null): ThreadState {
  const agent = state.agents.get(agentKeyOfRun(state, runOrAgentId) ?? '')
  if (!agent || agent.completed) return state
  return putAgent(state, { ...agent, stopping: true, stoppingBy: by ?? agent.stoppingBy })
}

export const rememberSeen = (seen: readonly string[], itemId: string | null | undefined) =>
  itemId ? [...seen, itemId].slice(-64) : seen
