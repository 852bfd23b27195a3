/** How what is due becomes a turn of a conversation. */
import type { Clock } from '#core/clock.ts'
import type { Listening } from '#engine/hooks/hooks.ts'
import type { FullCatalog } from '#engine/models/catalog.ts'
import type { ThreadSummary } from '#engine/records.ts'
import type { Settings } from '#engine/settings/settings.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import type { Writing } from '#engine/store/writer.ts'
import { endTurn } from '#engine/threads/endings.ts'
import { newThread, usualFor } from '#engine/threads/newThread.ts'
import { findFolder } from '#engine/threads/routes/turns.ts'
import type { Runner } from '#engine/threads/runner.ts'
import { startTurn } from '#engine/threads/startTurn.ts'
import { loadThread, runningIn, saveThread } from '#engine/threads/threads.ts'
import {
  hasEnded,
  lastDone,
  lastEnd,
  loadRoutine,
  loadTask,
  lookAt,
  type ModelChoice,
  type Routine,
  saveRoutine,
  saveTask,
  sessionGone,
  type Task,
  tasksThat,
} from './kept.ts'

export interface BeginNeeds {
  store: Store
  clock: Clock
  runner: Pick<Runner, 'start'>
  catalog: Pick<FullCatalog, 'forNewThreads'>
  settings: Pick<Settings, 'value'>
  hooks?: Listening | undefined
  isTrusted(folder: string): Promise<boolean>
  /** Makes a folder anew that can be. Answers why it isn't there all the same, if there is anything to say. */
  restoreFolder?(folder: string, branch?: string): Promise<string | null>
}

/** So many runs of routines work at the same time, over all Engines. Those that wait for the person don't count. */
const mostAtWork = 4

/** The computer may have slept since it was due. Nobody waits any more for what is this late: the person decides. */
export const longestWait = 3 * 3_600_000

export const notTrusted = 'You haven’t said yet that you trust this folder. Open it and do so, then this can run there.'

export const notBound = 'Another agent program works in that session, and can’t be kept from running commands.'

const missing = (folder = '') => `The folder ${folder} is not there, or can’t be read.`

export function createBeginnings(needs: BeginNeeds) {
  const { store, clock, runner, catalog, settings, hooks } = needs

  const findTarget = (sql: Sql, task: Task): ThreadSummary | null =>
    task.destination_thread_id ? loadThread(sql, task.destination_thread_id) : null

  /** The person may have taken long to answer what is asked there, and the others to end. That is no reason to drop it. */
  const isTooLate = (sql: Sql, task: Task, target: ThreadSummary | null) =>
    isOld(task) && lastEnd(sql, target) < clock.now() - longestWait

  const isOld = ({ due }: Task) => Date.parse(due) < clock.now() - longestWait

  const leaveToPerson = (sql: Sql, task: Task, routine: Routine) => {
    const at = new Date(clock.now()).toISOString()
    saveTask(sql, { ...task, status: 'canceled', ended_at: at })
    saveRoutine(sql, { ...routine, owed: { due_at: task.due, detected_at: at } })
  }

  /** The computer has slept. What waited for other work is old by now; what waits for an answer goes on waiting. */
  function wakeUp(sql: Sql) {
    for (const task of tasksThat(sql, 'queued')) {
      const routine = task.routine === null ? null : loadRoutine(sql, task.routine)
      if (routine && isOld(task) && !lookAt(sql, task).needs_person) leaveToPerson(sql, task, routine)
    }
  }

  /** Not while its conversation works on something else, or too many others are at work. */
  const canBegin = (sql: Sql, task: Task) => {
    const target = findTarget(sql, task)
    return !(target && runningIn(sql, target.id)) && (task.routine === null || hasRoom(sql))
  }

  /** What has to be known beforehand, because it takes time. Answers why it can't be done, in words. */
  async function prepare(task: Task): Promise<string | null> {
    const target = store.read((sql) => findTarget(sql, task))
    const folder = target?.workspace ?? task.workspace
    if (folder === undefined) return null
    const why = await needs.restoreFolder?.(folder, target?.branch)
    const place = findFolder(folder)
    if (place === false) return why || missing(folder)
    const mayRun = async () => task.routine === null || place === null || needs.isTrusted(place)
    if (!(await mayRun())) return notTrusted
    const about = { thread: target?.id ?? task.id, folder, mode: target?.mode, prompt: task.prompt }
    const refusal = (await hooks?.admit(about)) ?? null
    // Hooks can take a minute.
    return refusal ?? ((await mayRun()) ? null : notTrusted)
  }

  const conversationOf = (sql: Sql, task: Task, { name, ...routine }: Routine, at: string) => {
    const { reasoning_effort } = usualFor(settings)
    const thread = newThread(
      {
        ...{ title: name, workspace: task.workspace, origin: { kind: 'automation' } },
        ...(reasoning_effort && { reasoning_effort }),
        ...modelOf(routine),
      },
      at,
    )
    saveThread(sql, thread)
    return thread
  }

  /**
   * In the write that is under way, with the task as it was prepared. Answers what is to be called once that is kept; null
   * when nothing has begun.
   */
  function begin(sql: Writing, prepared: Task, refusal: string | null): (() => void) | null {
    const task = loadTask(sql, prepared.id)
    // Somebody else has begun it, or the person has changed what it does, which nobody has looked at yet.
    if (task?.status !== 'queued' || !isSameWork(task, prepared) || !canBegin(sql, task)) return null
    const at = new Date(clock.now()).toISOString()
    const routine = task.routine === null ? null : loadRoutine(sql, task.routine)
    const target = findTarget(sql, task)
    if (!routine && (task.routine !== null || !target)) {
      saveTask(sql, { ...task, status: 'failed', error: sessionGone, ended_at: at })
      return null
    }
    if (routine && isTooLate(sql, task, target)) {
      leaveToPerson(sql, task, routine)
      return null
    }
    const thread = target ?? conversationOf(sql, task, routine!, at)
    const usual = catalog.forNewThreads()
    const workspace = findFolder(thread.workspace)
    // A specialist's sessions get another brain along with it.
    const unbound = routine && thread.executor ? notBound : null
    const error = unbound ?? refusal ?? (workspace === false ? missing(thread.workspace) : null)
    const asRun = routine && { kind: 'run' as const, ...(routine.model && choiceOf(routine)) }
    const message = { prompt: task.prompt, images: [] }
    const started = startTurn(
      sql,
      thread,
      message,
      { store, runner, usual, workspace: workspace || null, ...asRun },
      at,
    )
    if (!started) return null
    const { turn, go } = started
    saveTask(sql, {
      ...{ ...task, status: 'running', thread_id: thread.id, turn_id: turn.id, started_at: at },
      ...(routine && { last_done_at: lastDone(sql, routine.id)?.started_at }),
    })
    if (routine) saveRoutine(sql, { ...routine, last_run_at: at })
    if (error === null) return go
    // There it can be read, and it is listed as something that has failed.
    endTurn(sql, thread.id, turn.id, { status: 'failed', error, at })
    return null
  }

  return { canBegin, prepare, begin, wakeUp }
}

const isSameWork = (a: Task, b: Task) =>
  (['prompt', 'workspace', 'destination_thread_id'] as const).every((what) => a[what] === b[what])

const hasRoom = (sql: Sql) =>
  tasksThat(sql, 'running')
    .map((task) => lookAt(sql, task))
    .filter((task) => task.routine !== null && !task.needs_person && !hasEnded(task)).length < mostAtWork

const modelOf = ({ model, model_provider, model_provider_id }: ModelChoice) =>
  model ? { model, ...(model_provider && { model_provider }), ...(model_provider_id && { model_provider_id }) } : {}

const choiceOf = ({ model, model_provider: kind, model_provider_id: routeId }: ModelChoice) => ({
  model: model ?? null,
  ...((kind || routeId) && { provider: { kind: kind ?? null, routeId: routeId ?? null } }),
})
