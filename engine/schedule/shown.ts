/** Routines and tasks as pages see them. */
import { hostname } from 'node:os'
import type { Automation, AutomationRun, EngineTask, RunStatus, Trigger } from '#core/engine/automations.ts'
import type { Sql } from '#engine/store/sql.ts'
import { firstLine } from '#engine/threads/begin.ts'
import { hasEnded, isLost, loadTask, lookAt, type Routine, sessionGone, type Task } from './kept.ts'

/** A run never has more rights than to ask. */
const rights = { allow_shell: false, trust_mode: false, auto_approve: false }

const conversation = (sql: Sql, id: string | undefined) =>
  id && sql.get('select 1 as found from threads where id = ?', id) ? id : null

export function showRoutine(sql: Sql, routine: Routine): Automation {
  const { id, name, prompt, rrule, status, next_run_at, last_run_at, destination_thread_id, latest } = routine
  const { model = null, model_provider = null, model_provider_id = null, folder, revision } = routine
  const run = latest && loadTask(sql, latest)
  return {
    ...{ id, name, prompt, rrule, status, revision, model, model_provider, model_provider_id, ...rights },
    is_over: routine.is_over ?? false,
    unkept: routine.owed ? 'missed' : routine.has_skipped ? 'skipped' : null,
    next_run_at: (status === 'active' && next_run_at) || null,
    last_run_at: last_run_at ?? null,
    destination_thread_id: conversation(sql, destination_thread_id),
    cwds: [folder],
    latest_run: run ? showRun(sql, run) : null,
  }
}

/** 'pending' tasks are shown by what they wait for alone. */
const statusOf = ({ status }: Task): RunStatus => (status === 'pending' ? 'queued' : status)

const commonOf = (sql: Sql, task: Task) => ({
  id: task.id,
  status: statusOf(task),
  thread_id: conversation(sql, task.thread_id),
  computer_id: hostname(),
  error: task.error ?? null,
  ended_at: task.ended_at ?? null,
})

export function showRun(sql: Sql, kept: Task): AutomationRun {
  const task = lookAt(sql, kept)
  const { routine, due, workspace = null, turn_id } = task
  return {
    ...commonOf(sql, task),
    automation_id: routine ?? '',
    needs_person: task.needs_person,
    task_id: task.id,
    scheduled_for: due,
    dispatch: turn_id ? { accepted: true, request: { workspace, allow_shell: false } } : null,
  }
}

export function showTask(sql: Sql, kept: Task): EngineTask {
  const task = lookAt(sql, kept)
  const { name = null, prompt, workspace = null, turn_id = null, created_at, is_stopped } = task
  return {
    ...commonOf(sql, task),
    ...{ name, workspace, turn_id, created_at },
    needs_person: task.needs_person,
    prompt_summary: firstLine(prompt),
    destination_thread_id: task.destination_thread_id ?? task.thread_id ?? null,
    ...(is_stopped && { cancel_requested_seq: 1 }),
  }
}

const triggerStatus = ({ status, turn_id }: Task): Trigger['status'] => {
  if (status === 'pending') return 'pending'
  if (status === 'queued') return 'dispatching'
  if (turn_id) return 'fired'
  return status === 'failed' ? 'failed' : 'canceled'
}

/** What became of it is told by its task. */
export function showTrigger(sql: Sql, kept: Task): Trigger {
  const task = lookAt(sql, isLost(sql, kept) ? { ...kept, status: 'failed', error: sessionGone } : kept)
  const { id, due, prompt, workspace = null, started_at = null, error } = task
  return {
    trigger_id: id,
    task_id: task.status === 'pending' || (hasEnded(task) && !task.turn_id) ? null : id,
    ...{ fire_at: due, message: prompt, status: triggerStatus(task), workspace },
    destination_thread_id: task.destination_thread_id ?? null,
    thread_id: conversation(sql, task.thread_id),
    fired_at: started_at,
    task_status: task.turn_id ? statusOf(task) : null,
    needs_person: task.needs_person,
    error: error ?? null,
  }
}
