/** Missions and their workers as agents of the coordinator's conversation. */
import type { AgentRun, AgentUsage } from '#core/engine/agentRuns.ts'
import type { TurnRecord } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import { loadAsk, openAsks } from '#engine/threads/asks.ts'
import type { NewEvent } from '#engine/threads/events.ts'
import { newId } from '#engine/threads/ids.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { loadTurn } from '#engine/threads/turns.ts'
import { type Attempt, lastAttempt, type Mission, type Task } from './kept.ts'

/**
 * Money is told in whole millionths of a dollar: 0.0123 becomes 12300, rounded because the product
 * may not be exact. Without `usd_priced` the cost is left out, not told as 0.
 */
const usageOf = (turn: TurnRecord | null): AgentUsage | undefined => {
  if (!turn?.usage) return undefined
  const { input_tokens, output_tokens, total_tokens, cost } = turn.usage
  return {
    ...{ input_tokens, output_tokens, total_tokens },
    ...(cost?.usd_priced && { cost_microusd: Math.round(cost.usd * 1_000_000) }),
  }
}

/**
 * The mission's `agent_id` was made once at its creation. Using it in every event about the
 * mission lets a reader see them as one agent.
 */
const about = ({ id, agent_id, name }: Mission) => ({ agent_id, agent_name: name, title: name, run_id: id })

/**
 * The agent is the attempt, not the task, so a restarted task shows up as a new agent. `follows`
 * links it to the one before: attempt 3 looks at `attempts[1]`, which is attempt 2. This needs
 * numbers that start at 1 and a list that stays complete and in order.
 */
const aboutWorker = (
  mission: Mission,
  { name, role, agent_profile, attempts }: Task,
  { id, number, changes }: Attempt,
) => ({
  ...{ agent_id: id, agent_name: name, title: name, run_id: id },
  ...{ parent_run_id: mission.id, spawn_depth: 1, fleet_role: role },
  ...(number > 1 && { follows: attempts[number - 2]!.id }),
  ...(agent_profile && { profile_id: profileOf(agent_profile) }),
  ...(changes?.length && { dispatch: { changes } }),
})

/** A saved Vuzez is known by its id. */
const profileOf = (profile: string) => profile.replace(/^(?:vuzez|member):/, '')

/**
 * Spawned at depth 0, above its workers at depth 1. With an `origin_turn` the event is tied to the
 * turn that the mission came from.
 */
export const began = (mission: Mission): NewEvent => ({
  event: 'agent.spawned',
  ...(mission.origin_turn && { turn_id: mission.origin_turn }),
  payload: { ...about(mission), worker_status: 'running', spawn_depth: 0 },
})

export const goesOn = (mission: Mission): NewEvent => ({
  event: 'agent.progress',
  payload: { ...about(mission), worker_status: 'running' },
})

/** It hasn't ended: somebody has to start it again. */
export const pauses = (mission: Mission): NewEvent => ({
  event: 'agent.progress',
  payload: { ...about(mission), worker_status: 'waiting_for_user' },
})

/**
 * Tells the status as it stands, so the final one has to be set on the mission before this is
 * called.
 */
export const ended = (mission: Mission): NewEvent => ({
  event: 'agent.completed',
  ...(mission.origin_turn && { turn_id: mission.origin_turn }),
  payload: { ...about(mission), worker_status: mission.status },
})

/**
 * The attempt must already be in the task's list with its number, because `follows` is looked up
 * there.
 */
export const workerBegan = (mission: Mission, task: Task, attempt: Attempt): NewEvent => ({
  event: 'agent.spawned',
  ...(mission.origin_turn && { turn_id: mission.origin_turn }),
  payload: {
    ...aboutWorker(mission, task, attempt),
    worker_status: 'running',
    ...(task.model && { model: task.model }),
  },
})

/**
 * Called once the attempt has ended. The usage comes from the attempt's own turn, so a restarted
 * task doesn't count its earlier tries again.
 */
export function workerEnded(sql: Sql, mission: Mission, task: Task, attempt: Attempt): NewEvent {
  // An attempt without an outcome is told as failed.
  const { id, outcome = 'failed', error } = attempt
  const text = `${task.name} failed: ${error}`
  // Only an error makes an item, which gives the conversation a readable line. It goes to the turn
  // the mission came from, or to the worker's own turn if there is none.
  const item = error && {
    ...{ id: newId('item'), turn_id: mission.origin_turn ?? attempt.turn, kind: 'status', status: 'completed' },
    ...{ summary: text, detail: text },
  }
  return {
    event: 'agent.completed',
    ...(mission.origin_turn && { turn_id: mission.origin_turn }),
    payload: {
      ...aboutWorker(mission, task, attempt),
      ...{ agent_id: id, worker_status: outcome, usage: usageOf(loadTurn(sql, task.thread ?? '', attempt.turn)) },
      ...(item && { item }),
    },
  }
}

/**
 * An absent time becomes null here; the `completed_at_ms` fields are instead left out by their
 * callers until there is an end.
 */
const ms = (at: string | undefined) => (at === undefined ? null : Date.parse(at))

/** As lists of agents show it, with all of its workers. */
export function agentRuns(sql: Sql, mission: Mission): AgentRun[] {
  const { id, thread, name, status, agent_id, origin_turn, started_at, completed_at, updated_at, question } = mission
  // The mission's question stays on record after its answer, so it counts as pending only while
  // `answer` is missing.
  const asked = loadAsk(sql, question ?? '')
  const own = {
    owner_session_id: thread ?? '',
    ...(origin_turn && { runtime_origin_turn_id: origin_turn }),
  }
  // `paused` is told as `waiting_for_user`, in line with the event from `pauses`.
  // `completed_at_ms` is present only after the end, which the cancel route uses to choose between
  // 200 and 202.
  const mine: AgentRun = {
    ...own,
    spec: { worker_id: agent_id, run_id: id, session_name: name, objective: mission.labels.goal, spawn_depth: 0 },
    title: name,
    status: status === 'paused' ? 'waiting_for_user' : status,
    pending_request: asked && !asked.answer ? asked.record : null,
    ...{ created_at_ms: ms(mission.created_at), updated_at_ms: ms(updated_at), started_at_ms: ms(started_at) },
    ...(completed_at && { completed_at_ms: ms(completed_at) }),
  }
  // One entry for each attempt, so a task tried twice appears twice and an untouched one not at
  // all.
  const workers = mission.tasks.flatMap((task) =>
    task.attempts.map((attempt) => {
      // Taken from the same source as the events, so that a list read later agrees with what was
      // told live.
      const { title, fleet_role, profile_id, spawn_depth, dispatch, follows } = aboutWorker(mission, task, attempt)
      return {
        ...own,
        spec: {
          ...{ worker_id: attempt.id, run_id: attempt.id, session_name: task.name, objective: task.objective },
          ...{ parent_run_id: id, spawn_depth },
          ...(task.model && { model: task.model }),
        },
        ...{ parent_run_id: id, title, fleet_role },
        ...(profile_id && { profile_id }),
        ...(dispatch && { dispatch }),
        ...(follows && { follows }),
        usage: usageOf(loadTurn(sql, task.thread ?? '', attempt.turn)) ?? null,
        // Who has a successor can't go on.
        status:
          attempt.outcome === 'interrupted' && attempt !== lastAttempt(task)
            ? 'cancelled'
            : (attempt.outcome ?? workerStatus(sql, task)),
        ...{ created_at_ms: ms(attempt.began_at), started_at_ms: ms(attempt.began_at) },
        updated_at_ms: ms(attempt.ended_at ?? updated_at),
        ...(attempt.ended_at && { completed_at_ms: ms(attempt.ended_at) }),
        pending_request: attempt.outcome ? null : (openAsks(sql, task.thread ?? '')[0]?.record ?? null),
        ...(attempt.report && { result_summary: attempt.report.summary }),
        ...(attempt.error && { error: attempt.error }),
      }
    }),
  )
  return [mine, ...workers]
}

/**
 * Asked only for attempts without an outcome. The state comes from the task's conversation, which
 * belongs to the attempt now at work.
 */
const workerStatus = (sql: Sql, { thread }: Task) =>
  needsPerson(sql, thread) ? 'waiting_for_user' : ('running' as const)

/**
 * A conversation that isn't there, or has no count, is taken as 0 and so needs nobody.
 */
export const needsPerson = (sql: Sql, thread: string | undefined) =>
  (loadThread(sql, thread ?? '')?.pending_attention_count ?? 0) > 0
