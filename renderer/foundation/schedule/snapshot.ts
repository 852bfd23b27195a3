/** All that runs by itself, as a window knows it. It is read once for everybody who shows or counts it. */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { Automation, AutomationRun, EngineTask, MissedRun, RunStatus, Trigger } from '#core/engine/automations.ts'
import { systemClock } from '#core/clock.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { canTryAgain } from '#renderer/foundation/failure/failure.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { listMissedRuns, readDoneTasks } from './client.ts'
import { bumpRoutinesVersion, useRoutinesVersion } from './version.ts'

export interface Routine extends Automation {
  /** The newest. */
  run: AutomationRun | null
}

export interface RoutinesSnapshot {
  /** Null before the first answer; false when there is none. */
  available: boolean | null
  /** It may be there a moment later. */
  retryable: boolean
  /** The lists are those of an earlier answer. */
  stale: boolean
  /** Of all folders, like everything here. */
  routines: readonly Routine[]
  missed: readonly MissedRun[]
  checkIns: readonly Trigger[]
  tasks: readonly EngineTask[]
}

export const noRoutines: RoutinesSnapshot = {
  ...{ available: null, retryable: false, stale: false },
  ...{ routines: [], missed: [], checkIns: [], tasks: [] },
}

const shownTasks = 20
const readAtMost = 50
const dayMs = 86_400_000

export const isUnderWay = (status: RunStatus | undefined): boolean => status === 'running' || status === 'queued'

const byText =
  <Row>(textOf: (row: Row) => string) =>
  (a: Row, b: Row) =>
    textOf(a) < textOf(b) ? -1 : textOf(a) > textOf(b) ? 1 : 0

/** The work of a run is its task. Of one that has ended the task knows more. */
function runOf(run: AutomationRun | null, tasks: ReadonlyMap<string, EngineTask>): AutomationRun | null {
  const task = run && tasks.get(run.task_id ?? '')
  if (!task) return run
  const known = { ...run, thread_id: run.thread_id ?? task.thread_id }
  if (!isUnderWay(run.status) || isUnderWay(task.status)) return known
  return { ...known, status: task.status, error: task.error ?? run.error, ended_at: task.ended_at ?? run.ended_at }
}

function checkInOf(trigger: Trigger, tasks: ReadonlyMap<string, EngineTask>): Trigger {
  const task = trigger.status === 'fired' && tasks.get(trigger.task_id ?? '')
  if (!task) return trigger
  const { status: task_status, needs_person } = task
  const [thread_id, error] = [task.thread_id ?? trigger.thread_id, task.error ?? trigger.error]
  return { ...trigger, task_status, needs_person, thread_id, error }
}

/** What waits, and what has come of the others in the last day. */
function isShown({ status, fired_at, fire_at }: Trigger, now: number): boolean {
  if (status === 'pending' || status === 'dispatching') return true
  return status !== 'canceled' && now - Date.parse(fired_at ?? fire_at) < dayMs
}

export async function loadRoutines(host: EngineHost, workspace: string | null): Promise<RoutinesSnapshot> {
  const expected = { expectedWorkspace: workspace }
  const [told, missed, triggers, work] = await Promise.all([
    ask(host, 'GET /v1/automations', expected),
    listMissedRuns(host, workspace),
    look(host, 'GET /v1/triggers', { query: { limit: readAtMost }, ...expected }),
    look(host, 'GET /v1/tasks', { query: { limit: readAtMost }, ...expected }),
  ])
  if (told.kind !== 'done') return { ...noRoutines, available: false, retryable: canTryAgain(told.answer) }

  const tasks = new Map((work?.tasks ?? []).map((task) => [task.id, task]))
  const done = readDoneTasks()
  const now = Date.now()
  return {
    ...{ available: true, retryable: false, stale: false, missed },
    routines: (told.body ?? [])
      .map((routine) => ({ ...routine, run: runOf(routine.latest_run ?? null, tasks) }))
      .sort(byText(({ status, next_run_at }) => `${status} ${next_run_at ?? ''}`)),
    checkIns: (triggers ?? [])
      .filter((trigger) => isShown(trigger, now))
      .map((trigger) => checkInOf(trigger, tasks))
      .sort(byText(({ fire_at }) => fire_at)),
    tasks: [...tasks.values()].filter(({ id }) => !done.has(id)).slice(0, shownTasks),
  }
}

// The window's own -------------------------------------------------------------------------------------------------------

interface Known {
  snapshot: RoutinesSnapshot
  refreshing: boolean
}

const nothing: Known = { snapshot: noRoutines, refreshing: false }
const store = createStore<Known>(() => nothing)
const begin = latest()
const retryMs = 10_000

/** What says the same stays the same object: its row isn't drawn again. */
function keep<Row>(before: readonly Row[], next: readonly Row[]): readonly Row[] {
  const known = new Map(before.map((row) => [JSON.stringify(row), row]))
  const rows = next.map((row) => known.get(JSON.stringify(row)) ?? row)
  return rows.length === before.length && rows.every((row, at) => row === before[at]) ? before : rows
}

function after(before: RoutinesSnapshot, next: RoutinesSnapshot): RoutinesSnapshot {
  // What was there a moment ago stays, to be read, while nobody answers.
  if (next.available === false && next.retryable && (before.available || before.stale)) {
    return { ...before, available: false, retryable: true, stale: true }
  }
  return {
    ...next,
    routines: keep(before.routines, next.routines),
    missed: keep(before.missed, next.missed),
    checkIns: keep(before.checkIns, next.checkIns),
    tasks: keep(before.tasks, next.tasks),
  }
}

/** Keeps the snapshot read, for as long as the window is there. */
export function useRoutinesReading(): void {
  const api = useHost(({ api }) => api)
  const workspace = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const version = useRoutinesVersion()

  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder has another page
  useEffect(() => () => store.setState(nothing), [api, workspace])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version is the reason to read again
  useEffect(() => {
    if (!isReady) return
    const isLatest = begin()
    let cancel = () => {}
    store.setState({ refreshing: true })
    void loadRoutines(api, workspace).then((next) => {
      if (!isLatest()) return
      store.setState(({ snapshot }) => ({ snapshot: after(snapshot, next), refreshing: false }))
      if (next.retryable) cancel = systemClock.after(retryMs, bumpRoutinesVersion)
    })
    return () => {
      begin()
      cancel()
    }
  }, [api, workspace, isReady, version])
}

const all = (known: Known) => known

export function useRoutinesSnapshot(): Known
export function useRoutinesSnapshot<Part>(select: (known: Known) => Part): Part
export function useRoutinesSnapshot(select: (known: Known) => unknown = all) {
  return useStore(store, select)
}
