/** What can be done with routines, whoever asks: a page, or the agent on behalf of the person. */
import type { AutomationRun } from '#core/engine/automations.ts'
import type { Clock } from '#core/clock.ts'
import { zoneNow } from '#core/zone.ts'
import type { ThreadSummary } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { newId } from '#engine/threads/ids.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { type CheckNeeds, checkModel, checkPlace, checkRule, checkRights, checkWords, Refusal } from './check.ts'
import { addTask, loadRoutine, type Routine, saveRoutine, saveTask, tasksThat, unfinishedRun } from './kept.ts'
import { begun, runOf, timed, workOf } from './rounds.ts'
import { loadRules, plainRule, wallNow } from './rules.ts'
import { showRun } from './shown.ts'

export type NewRoutine = Pick<Routine, 'name' | 'prompt' | 'rrule' | 'folder'> &
  Partial<Pick<Routine, 'destination_thread_id' | 'model' | 'model_provider' | 'model_provider_id'>>

export interface RoutinesNeeds extends CheckNeeds {
  store: Store
  clock: Clock
}

const isGone = 'This automation no longer exists.'
const wasChanged = 'This automation has changed meanwhile. Look at it again, then decide.'

export function createRoutines({ store, clock, ...needs }: RoutinesNeeds) {
  const targetOf = ({ destination_thread_id: id }: Partial<Routine>) => {
    const thread = id ? store.read((sql) => loadThread(sql, id)) : null
    if (id && !thread) throw new Refusal('That session no longer exists.')
    return thread
  }

  /** `before`: its rule as it was. Without a change, one that has no time left may stay. */
  async function check(given: Routine, before?: Routine): Promise<Routine> {
    const now = clock.now()
    // Its hours are those of where the computer is by now.
    const zone = zoneNow(process.env)
    const trimmed = { ...given, name: given.name.trim(), prompt: given.prompt.trim() }
    checkWords(trimmed)
    const rrule = plainRule(given.rrule, now)
    const isNewRule = rrule !== before?.rrule
    const routine = { ...trimmed, rrule, ...(isNewRule && { begins: wallNow(now) }) }
    const readRule = await loadRules()
    const isActive = routine.status === 'active' || (isNewRule && !!routine.is_over)
    const isTimed = !isNewRule && (!isActive || before?.status === 'active')
    const rule = isTimed ? null : checkRule(readRule, routine, now)
    const target = targetOf(routine)
    routine.folder = await checkPlace(routine.folder, target, needs)
    await checkModel(routine, target, needs)
    if (!isActive || !rule) return routine
    return timed({ ...routine, status: 'active', is_over: false }, rule, { now, zone })
  }

  const find = (sql: Sql, id: string, revision?: number | null): Routine => {
    const routine = loadRoutine(sql, id)
    if (!routine) throw new Refusal(isGone)
    if (revision != null && revision !== routine.revision) throw new Refusal(wasChanged)
    return routine
  }

  const findMissed = (sql: Sql, id: string): Routine => {
    const routine = find(sql, id)
    if (!routine.owed) throw new Refusal('This run was settled already.')
    return routine
  }

  /** `change` gets it as the person has seen it. What Engines note meanwhile, such as its last run, stays. */
  async function change(id: string, revision: number | null, change: (routine: Routine) => Partial<Routine>) {
    const before = store.read((sql) => find(sql, id, revision))
    const wanted = { ...before, ...change(before) }
    const isPaused = wanted.status === 'paused' && before.status === 'active'
    const checked = isPaused ? wanted : await check(wanted, before)
    return (sql: Sql) => {
      const { last_run_at, latest, owed, has_skipped = false, ...found } = find(sql, id, before.revision)
      // It may be due by now, or over.
      const { next_run_at, zone, status, is_over } =
        checked.status === before.status && checked.next_run_at === before.next_run_at ? found : checked
      const noted = { last_run_at, latest, owed, has_skipped, next_run_at, zone, status, is_over }
      const routine = { ...checked, ...noted, revision: before.revision + 1 } as Routine
      saveRoutine(sql, routine)
      // What hasn't begun yet does as it is told now.
      for (const task of tasksThat(sql, 'queued')) {
        if (task.routine === id) saveTask(sql, { ...task, ...workOf(routine) })
      }
      return routine
    }
  }

  /** What would fail at once is refused. */
  async function mayRun(id: string) {
    const routine = store.read((sql) => find(sql, id))
    const { destination_thread_id: target } = routine
    await checkRights(routine.folder, target ? store.read((sql) => loadThread(sql, target)) : null, needs)
  }

  /** Begins it as soon as there is room. */
  function run(sql: Sql, routine: Routine): AutomationRun {
    const now = clock.now()
    const task = runOf(routine, now, now)
    if (unfinishedRun(sql, routine.id) || !addTask(sql, task)) throw new Refusal('This automation is at work already.')
    saveRoutine(sql, { ...routine, ...begun(task) })
    return showRun(sql, task)
  }

  return {
    /** Whether anybody could answer there. Throws a `Refusal` when not. */
    checkTarget: (thread: ThreadSummary) => checkModel({}, thread, needs),
    /** Throws a `Refusal` when it could never run. What it answers is for `add`. */
    prepare: (given: NewRoutine): Promise<Routine> =>
      check({ ...given, id: newId('routine'), begins: '', zone: '', status: 'active', revision: 0 }),
    add: saveRoutine,
    edit: change,
    pause: (id: string, revision: number | null) => change(id, revision, () => ({ status: 'paused' })),
    resume: (id: string, revision: number | null) => change(id, revision, () => ({ status: 'active', is_over: false })),
    mayRun,
    run: (sql: Sql, id: string) => run(sql, find(sql, id)),
    runMissed: (sql: Sql, id: string) => run(sql, findMissed(sql, id)),
    skipMissed: (sql: Sql, id: string) =>
      saveRoutine(sql, { ...findMissed(sql, id), owed: undefined, has_skipped: true }),
  }
}
