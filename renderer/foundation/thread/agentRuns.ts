/** What the Engine's list of runs adds to an agent. Events know better: their fields win. */
import type { AgentDispatch, AgentRun } from '#core/engine/agentRuns.ts'
import { ensureAgent, isLimitStatus, isTerminal, putAgent, reasonIn } from './agents.ts'
import { summarizeRuntimeAccess } from './runtimeAccess.ts'
import type { AgentCompletion, ThreadState } from './types.ts'

/**
 * Zero counts as a time here, the epoch itself; what is missing or no number gives null, so the
 * `??` chains below can fall through.
 */
const timeOf = (ms: number | null | undefined) => (typeof ms === 'number' ? new Date(ms).toISOString() : null)

/**
 * Looks the agent up by the worker's id, or takes over one still waiting under the session name,
 * and fills only the gaps that events have left. Everything after builds on the state that
 * ensureAgent returns, since the agent may just have been added or renamed in it.
 */
export function applyAgentRun(before: ThreadState, run: AgentRun): ThreadState {
  const { spec, dispatch } = run
  const { state, agent } = ensureAgent(before, spec.worker_id, spec.session_name)
  const { conversationId, environmentName: environment } = state
  const over = isTerminal(run)
  const origin = state.turns.get(run.runtime_origin_turn_id ?? '')
  // The run id is the exception to the agent's own values coming first: a `run_id` in the spec
  // replaces it. `workerStatus` freezes once a completion was there before this call, so an older
  // list can't set a finished agent running again.
  return putAgent(state, {
    ...agent,
    execution: { ...summarizeRuntimeAccess(spec), local: !conversationId && !environment, environment },
    runId: spec.run_id || agent.runId || spec.worker_id,
    name: agent.name ?? spec.session_name ?? null,
    title: agent.title ?? run.title ?? dispatch?.title ?? null,
    profileId: agent.profileId ?? run.profile_id ?? null,
    fleetRole: agent.fleetRole ?? run.fleet_role ?? null,
    model: agent.model ?? spec.model ?? null,
    dispatch: mergeDispatch(agent.dispatch, dispatch),
    requester: agent.requester ?? dispatch?.requester ?? origin?.author ?? null,
    originTurnId: agent.originTurnId ?? run.runtime_origin_turn_id ?? null,
    parentRunId: agent.parentRunId ?? spec.parent_run_id ?? run.parent_run_id ?? null,
    follows: agent.follows ?? run.follows ?? null,
    spawnDepth: agent.spawnDepth ?? spec.spawn_depth ?? null,
    spawned: agent.spawned || (run.status !== 'queued' && run.status !== 'starting'),
    workerStatus: agent.completed ? agent.workerStatus : run.status,
    startedAt: agent.startedAt ?? timeOf(run.started_at_ms ?? run.created_at_ms),
    endedAt: agent.endedAt ?? (over ? timeOf(run.completed_at_ms ?? run.updated_at_ms) : null),
    completed: runCompletion(run, agent.completed),
    stopping: !over && agent.stopping,
  })
}

export function runCompletion(run: AgentRun, completion: AgentCompletion | null): AgentCompletion | null {
  if (!isTerminal(run)) return completion
  const { status } = run
  const usage = run.usage ?? null
  // A limit kind is read only under a status that a limit can end in, so a cancelled run never
  // carries one.
  const limitKind = isLimitStatus(status) ? (run.limit_kind ?? null) : null
  const reason = status === 'failed' && typeof run.error === 'string' ? reasonIn(run.error) : null
  // The list alone ends the agent here, hence `confirmed: false`.
  if (!completion) {
    return {
      limitKind,
      workerStatus: status,
      continuable: status === 'interrupted' ? true : null,
      usage,
      stoppedBy: null,
      reason,
      fix: null,
      setupLog: null,
      confirmed: false,
    }
  }
  // With "failed" from an event and "budget_exhausted" with the kind "step" from the list, both
  // count as one ending: "failed" stays and `limitKind` becomes "step".
  const same = completion.workerStatus === status || (isLimitStatus(completion.workerStatus) && isLimitStatus(status))
  // Two endings that disagree aren't mixed; the one already noted stays whole.
  if (!same) return completion
  return {
    ...completion,
    usage: completion.usage ?? usage,
    limitKind: completion.limitKind ?? limitKind,
    reason: completion.reason ?? reason,
  }
}

export function mergeDispatch(
  own: AgentDispatch | null | undefined,
  fromRun: AgentDispatch | null | undefined,
): AgentDispatch | null {
  if (!own || !fromRun) return own ?? fromRun ?? null
  // The spread lets a null in `own` cover a value of the run. These three are therefore filled
  // again, while for other fields such a null wins.
  return {
    ...fromRun,
    ...own,
    pr: own.pr ?? fromRun.pr ?? null,
    branch: own.branch ?? fromRun.branch ?? null,
    changes: own.changes ?? fromRun.changes ?? null,
  }
}
