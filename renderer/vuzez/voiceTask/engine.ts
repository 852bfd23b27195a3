/** What the Engine says of a task, and does with it. An answer about anything else counts as none. */
import type { EngineTask, RunStatus } from '#core/engine/automations.ts'
import { flagOrNull, orNull, record, words } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { ask, type EngineHost, look, lookAs } from '#renderer/foundation/failure/ask.ts'
import { codeOf } from '#renderer/foundation/failure/failure.ts'
import { cancelCheckIn, cancelTask } from '#renderer/foundation/schedule/client.ts'
import { isUnderWay } from '#renderer/foundation/schedule/snapshot.ts'
import type { TaskAccess, VoiceTask } from './task.ts'

export interface TaskProgress {
  /** "forgotten": it has ended so long ago that the Engine doesn't know it any more. */
  status: RunStatus | 'stopping' | 'forgotten'
  needsPerson: boolean
  /** Null until its time has come. */
  taskId: string | null
  /**
   * The turn that a correction is sent to. Null when the Engine names none.
   */
  turnId: string | null
}

/**
 * Besides answering, it narrows the type. The two added states are ruled out first, since
 * `isUnderWay` is asked about a `RunStatus`.
 */
export const isActive = (progress: TaskProgress | null): progress is TaskProgress & { status: RunStatus } =>
  progress !== null && progress.status !== 'stopping' && progress.status !== 'forgotten' && isUnderWay(progress.status)

/**
 * The brief is sent nowhere. It serves to check that the answer is about this task.
 */
type Asked = Pick<VoiceTask, 'brief'> & { threadId: string; triggerId: string }

/**
 * Goes from the trigger to the task: before the trigger has a task id its own status counts,
 * afterwards that of the task. Null means that nothing certain is known, which differs from
 * "forgotten".
 */
export async function readProgress(host: EngineHost, asked: Asked): Promise<TaskProgress | null> {
  const { threadId, triggerId: id, brief } = asked
  const { answer, body: trigger } = await ask(host, 'GET /v1/triggers/{id}', { params: { id } })
  // This code alone means forgotten. With other failures there is no matching trigger, and the
  // answer below is null.
  if (answer && codeOf(answer) === 'trigger_not_found') {
    return { status: 'forgotten', needsPerson: false, taskId: null, turnId: null }
  }
  const isIt = trigger?.trigger_id === id && trigger.destination_thread_id === threadId && trigger.message === brief
  if (!isIt) return null
  if (trigger.task_id) {
    const task = await look(host, 'GET /v1/tasks/{id}', { params: { id: trigger.task_id } })
    return task?.id === trigger.task_id && isIn(threadId, task) ? progressOf(task) : null
  }
  const { status } = trigger
  // Without a task a trigger is either over by failure or cancellation, or counts as queued:
  // "pending" becomes "queued".
  const hasEnded = status === 'failed' || status === 'canceled'
  return { status: hasEnded ? status : 'queued', needsPerson: false, taskId: null, turnId: null }
}

/**
 * A task that names no thread of its own passes if its destination is right. One that names
 * another thread doesn't.
 */
const isIn = (threadId: string, { destination_thread_id, thread_id }: EngineTask) =>
  destination_thread_id === threadId && (thread_id ?? threadId) === threadId

function progressOf({ id, status, needs_person, turn_id, cancel_requested_seq }: EngineTask): TaskProgress {
  // A cancel request shows only while the task still runs: "running" with 1 gives "stopping",
  // "canceled" with 1 stays "canceled".
  const isStopping = status === 'running' && (cancel_requested_seq ?? 0) > 0
  return { status: isStopping ? 'stopping' : status, needsPerson: needs_person, taskId: id, turnId: turn_id ?? null }
}

/** Answers whether it is known that it ends. */
export async function stopTask(host: EngineHost, asked: Asked): Promise<boolean> {
  // Read first, because a task that has begun is cancelled by its task id, and one that still
  // waits by its trigger.
  const before = await readProgress(host, asked)
  if (isActive(before)) {
    await (before.taskId ? cancelTask(host, before.taskId) : cancelCheckIn(host, asked.triggerId))
  }
  // The cancel call's own answer isn't used; a second read decides. "stopping", an ended status
  // and "forgotten" give true. Null gives false, as nothing is known then.
  const after = await readProgress(host, asked)
  return after !== null && !isActive(after)
}

const ThreadAccess = record(() => ({
  thread: record(() => ({ id: words, allow_shell: flagOrNull, allowed_tools: orNull(z.array(z.unknown())) })),
}))

/**
 * Null when the answer isn't about this thread, an empty object when it is but says nothing of the
 * shell.
 */
export async function readAccess(host: EngineHost, threadId: string): Promise<TaskAccess | null> {
  const { thread } = (await lookAs(host, ThreadAccess, 'GET /v1/threads/{id}', { params: { id: threadId } })) ?? {}
  if (thread?.id !== threadId) return null
  // An empty list of tools rules out everything. A missing list or one with entries says nothing
  // here, so only `allow_shell` counts: true gives "policy" for commands and leaves the rest open.
  if (thread.allowed_tools?.length === 0) return { commands: 'none', files: 'none', browser: 'none', desktop: 'none' }
  return typeof thread.allow_shell === 'boolean' ? { commands: thread.allow_shell ? 'policy' : 'none' } : {}
}
