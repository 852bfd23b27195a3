/** Missions as routes tell them. */
import type { FleetMembership, FleetReceipt, FleetRun, FleetWorker } from '#core/engine/fleet.ts'
import type { ItemRecord } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import { type Ask, openAsks } from '#engine/threads/asks.ts'
import { loadTurn } from '#engine/threads/turns.ts'
import { type Attempt, lastAttempt, type Mission, type Task } from './kept.ts'

/**
 * Tells a mission as it was loaded, without reading the store. Optional values are filled in as
 * null, while `coordinator_thread_id` is left out entirely when there is no conversation.
 */
export function showMission(mission: Mission): FleetRun {
  const { tasks, workflow, status, thread } = mission
  // One worker for each task that has been tried, however often. Of three tasks, one untouched,
  // one tried once and one tried twice, the `worker_count` is 2.
  const workers = tasks.flatMap((task) => lastAttempt(task) ?? [])
  return {
    ...{
      id: mission.id,
      name: mission.name,
      lifecycle_status: status,
      target: 'this_computer',
      labels: mission.labels,
    },
    ...{ workflow, roles: mission.roles, task_count: tasks.length, worker_count: workers.length },
    status: countsOf(mission),
    tasks: tasks.map((task) => ({
      ...{ task_id: task.id, status: task.status, attempts: task.attempts.length },
      leased_to: task.status === 'leased' ? (lastAttempt(task)?.id ?? null) : null,
    })),
    task_specs: tasks.map(({ id, name, objective, agent_profile = null, model = null, provider = null }) => ({
      ...{ id, name, objective, description: null },
      worker: { agent_profile, model, provider },
    })),
    ...(thread !== null && { coordinator_thread_id: thread }),
    ...{ created_at: mission.created_at, updated_at: mission.updated_at, completed_at: mission.completed_at ?? null },
  }
}

/**
 * Counts tasks by the status they have now, so a task that failed and was then enqueued again
 * counts as queued. The numbers are worked out from the tasks on each call and can't drift from
 * them.
 */
export function countsOf({ tasks }: Mission): NonNullable<FleetRun['status']> {
  const count = (status: Task['status']) => tasks.filter((task) => task.status === status).length
  // `failed` and `task_failed` are the same number, so they must not be added up. `restarted`
  // counts tasks, not tries: a task with three attempts adds 1, and it adds to its current status
  // as well.
  return {
    ...{ runs: 1, queued: count('enqueued'), running: count('leased'), completed: count('completed'), partial: 0 },
    ...{ failed: count('failed'), task_failed: count('failed'), cancelled: count('cancelled'), stale: 0 },
    restarted: tasks.filter(({ attempts }) => attempts.length > 1).length,
    ...{ escalated: 0, transport_failed: 0, verifier_failed: 0 },
    workers: {},
  }
}

/** Of each task the worker that was at it last. */
export const showWorkers = (sql: Sql, mission: Mission): FleetWorker[] =>
  mission.tasks.flatMap((task) => {
    // A task nobody has begun has no worker and is left out, so this list can be shorter than the
    // list of tasks.
    const attempt = lastAttempt(task)
    return attempt ? [showWorker(sql, mission, task, attempt)] : []
  })

/**
 * Cancelled and interrupted workers look alike here. The difference is still told in
 * `agent_status`, which carries the outcome itself.
 */
const endings = { completed: 'completed', failed: 'failed', cancelled: 'offline', interrupted: 'offline' } as const

export function showWorker(sql: Sql, mission: Mission, task: Task, attempt: Attempt): FleetWorker {
  const { id, outcome, report, error = null } = attempt
  // Questions belong to the task's conversation, which its attempts share. An attempt that has
  // ended must not show a question that a later one is asking, so it gets none.
  const ask = outcome ? undefined : openAsks(sql, task.thread ?? '')[0]
  // Beside max(n), the other columns are those of that row.
  const steps = sql.get<{ count: number; json: string | null }>(
    "select count(*) as count, max(n), json from items where turn = ? and kind in ('tool_call', 'file_change', 'command_execution')",
    attempt.turn,
  )
  // Without any steps the query still returns a row, with a count of 0 and a null `json`, hence
  // the check. Once there is an outcome, the last step is no longer news and the report's summary
  // stands for the work.
  const latest = !outcome && steps?.json ? readKept<Partial<ItemRecord>>(steps.json)?.summary : null
  return {
    ...{ worker_id: id, run_id: mission.id, task_id: task.id, objective: task.objective, role: task.role },
    ...{
      status: outcome ? endings[outcome] : 'busy',
      host: null,
      external_agent: null,
      external_agent_transport: null,
    },
    ...{ latest_heartbeat_at: attempt.ended_at ?? null, latest_event: null, artifacts: [], last_error: error },
    alert_state: ask ? { kind: ask.kind, id: ask.record.id, message: wordsOf(ask) } : null,
    runtime_state: {
      ...{ agent_status: outcome ?? (ask ? 'waiting_for_user' : 'running'), error },
      ...{ latest_message: latest || null, result_summary: report?.summary ?? null },
      ...{ steps_taken: steps?.count ?? 0, has_session: true },
    },
  }
}

/**
 * An approval has its own summary. Of other requests the first question is shown, even if there
 * are more.
 */
const wordsOf = (ask: Ask) =>
  ask.kind === 'approval' ? ask.record.summary : (ask.record.request.questions[0]?.question ?? '')

/** One for each attempt that has ended. */
export const showReceipts = (sql: Sql, mission: Mission): FleetReceipt[] =>
  mission.tasks.flatMap((task) =>
    task.attempts.flatMap((attempt) => {
      const { outcome, check, report, error, ended_at: endedAt } = attempt
      // Running attempts have no receipt yet. Both fields are needed, as the receipt gives the end
      // as `completed_at`.
      if (!outcome || !endedAt) return []
      // The turn tells which provider and model were really used. If it is gone or lacks either,
      // `resolved_route` is null.
      const turn = loadTurn(sql, task.thread ?? '', attempt.turn)
      const { effective_provider: provider, effective_model: model } = turn ?? {}
      // Only a check that passed makes a `pass`. A completed attempt without a check is a `skip`,
      // and so is a cancelled or interrupted one. A failed attempt is a `fail`, and its
      // `failure_class` is `verifier` if a check didn't pass, otherwise `task`.
      const result = outcome === 'failed' ? 'fail' : outcome === 'completed' && check?.passed ? 'pass' : 'skip'
      return [
        {
          ...{ run_id: mission.id, task_id: task.id, worker_id: attempt.id, attempt: attempt.number, result },
          ...{ terminal_seq: null, completed_at: endedAt, failure_kind: null, summary: report?.summary ?? error },
          failure_class: outcome === 'failed' ? (check && !check.passed ? 'verifier' : 'task') : null,
          retry_eligible: outcome !== 'completed',
          resolved_route: provider && model ? routeOf(provider, model) : null,
          ...{ score: null, artifacts: [], evidence_available: check !== undefined },
          saved_session_id: task.thread ?? null,
        },
      ]
    }),
  )

const routeOf = (provider_id: string, wire_model_id: string) => ({
  ...{ provider_id, wire_model_id, protocol: null, reasoning_effort: null },
})

export function showEvidence(mission: Mission, task: string) {
  const attempts = mission.tasks.find(({ id }) => id === task)?.attempts
  // Takes the last attempt that has ended, so the earlier evidence stays visible while a new
  // attempt runs. If that attempt had no check the answer is null, even when an older one had been
  // checked.
  const { check, report } = attempts?.findLast(({ outcome }) => outcome) ?? {}
  if (!check) return null
  // The size counts UTF-8 bytes, not characters: `é` counts as 2. Without an exit code the summary
  // begins with `Exit code none`, and trimming removes the line break left by an empty output.
  const { command, passed, output, exit_code: code } = check
  return {
    ...{ run_id: mission.id, task_id: task, path: '', checksum: null, truncated: false },
    size_bytes: Buffer.byteLength(output),
    content: {
      summary: report?.summary ?? '',
      checks: [{ name: command, passed, summary: `Exit code ${code ?? 'none'}\n${output}`.trim() }],
      ...{ screenshots: [], artifacts: [] },
    },
  }
}

/**
 * A missing conversation is told as `unavailable` with a null id, so undefined never reaches the
 * answer.
 */
const addressOf = (thread: string | undefined | null) => ({
  ...{ thread_id: thread ?? null, saved_session_id: null },
  availability: thread ? ('thread' as const) : ('unavailable' as const),
})

/**
 * Lists every task, also those not begun, whose `worker_id` is then null. This differs from
 * `showWorkers`, which leaves them out.
 */
export const showMembers = ({ id, thread, tasks }: Mission): FleetMembership => ({
  run_id: id,
  coordinator: thread === null ? null : { ...addressOf(thread), assigned_thread_id: thread },
  workers: tasks.map((task) => ({
    ...addressOf(task.thread),
    ...{ task_id: task.id, name: task.name, worker_id: lastAttempt(task)?.id ?? null },
  })),
})
