/**
 * Sees to it that what is due begins, once, whichever Engines run. Any of them notes what has fallen due, for all folders.
 * The one that works in its folder begins it; if there is none, another does.
 */
import { type Clock, onTheBeat, pause } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { zoneNow } from '#core/zone.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { newId } from '#engine/threads/ids.ts'
import { findFolder } from '#engine/threads/routes/turns.ts'
import { type createBeginnings, longestWait } from './begin.ts'
import {
  activeRoutines,
  addTask,
  dueRoutines,
  loadRoutine,
  loadTask,
  lookAround,
  moveTask,
  type Routine,
  saveRoutine,
  saveTask,
  settleTasks,
  type Task,
  tasksThat,
  unfinishedRun,
} from './kept.ts'
import { loadRules, type ReadRule, type Rule } from './rules.ts'

export interface RoundsNeeds {
  store: Store
  clock: Clock
  /** The folder of this Engine, as a real path. */
  workspace: string
  beginnings: ReturnType<typeof createBeginnings>
  log(line: string): void
}

/** What is later than this was slept through, or nothing was there to begin it: the person decides. */
const late = 120_000
/** So long an Engine leaves work to the one that has its folder open: the plugins that lie there are at hand only there. */
const others = 5000
/** Others want to write meanwhile. */
const atOnce = 50
/** So long somebody waits to hear that it has begun. */
const patience = 2000
/** The computer can be taken to another zone at any time, mostly while it sleeps. So this goes by the time of day. */
const zoneEvery = 60_000

const iso = (at: number) => new Date(at).toISOString()

export const newTask = (task: Omit<Task, 'id' | 'created_at'>, now: number): Task => ({
  ...{ id: newId('task'), created_at: iso(now) },
  ...task,
})

/** What a run does, and where. */
export const workOf = ({ name, prompt, folder, destination_thread_id }: Routine) => ({
  ...{ name, prompt, workspace: folder, destination_thread_id },
})

/** A run that begins as soon as there is room. */
export const runOf = (routine: Routine, due: number, now: number) =>
  newTask({ routine: routine.id, due: iso(due), status: 'queued', queued_at: iso(now), ...workOf(routine) }, now)

/** What its routine notes of a run that is to begin. */
export const begun = ({ id }: Task) => ({ latest: id, owed: undefined, has_skipped: false })

/** A time, and where the computer is then. */
export interface Moment {
  now: number
  zone: string
}

/** Without a time left it is paused: active, it would keep the application open for ever. */
export const timed = (routine: Routine, rule: Rule | null, { now, zone }: Moment): Routine => {
  const next = rule?.next(now) ?? null
  return {
    ...{ ...routine, zone, next_run_at: next === null ? undefined : iso(next) },
    ...(next === null && { status: 'paused', is_over: true }),
  }
}

export function createRounds({ store, clock, workspace, beginnings, log }: RoundsNeeds) {
  let planned: Off | null = null
  let rounds = Promise.resolve(true)
  let isOver = false
  let zone = ''
  let zoneAt = Number.NEGATIVE_INFINITY
  let before = clock.now()
  let hasSlept = false
  /** Until then nothing falls due, unless somebody writes. */
  let quietUntil = 0

  const ruleOf = (readRule: ReadRule, { id, rrule, begins }: Routine) => {
    try {
      return readRule(rrule, begins)
    } catch (error) {
      log(`The schedule of ${id} can’t be read: ${String(error)}`)
      return null
    }
  }

  const wentBack = () => clock.now() < before - late
  const knowsZone = () => Math.abs(clock.now() - zoneAt) < zoneEvery

  /** After a change of zone, or once the clock was set back, times are others. */
  async function retime() {
    const now = clock.now()
    const isBack = wentBack()
    before = now
    if (!isBack && knowsZone()) return
    zoneAt = now
    zone = zoneNow(process.env)
    const isAstray = (one: Routine) => (isBack || one.zone !== zone) && one.next_run_at! > iso(now)
    const astray = store.read(activeRoutines).filter(isAstray)
    if (!astray.length) return
    const readRule = await loadRules()
    for (let at = 0; at < astray.length; at += atOnce) {
      await store.write((sql) => {
        for (const { id } of astray.slice(at, at + atOnce)) {
          const routine = loadRoutine(sql, id)
          if (routine?.status === 'active' && isAstray(routine))
            saveRoutine(sql, timed(routine, ruleOf(readRule, routine), { now, zone }))
        }
      })
    }
  }

  function fallDue(sql: Sql, routine: Routine, readRule: ReadRule) {
    const now = clock.now()
    const rule = ruleOf(readRule, routine)
    const due = Math.max(Date.parse(routine.next_run_at!), rule?.last(now) ?? 0)
    const next = timed(routine, rule, { now, zone })
    const before = unfinishedRun(sql, routine.id)
    // What it is at work on is newer than what anybody could begin now.
    if (before?.status === 'running') return saveRoutine(sql, next)
    if (now - due > late) {
      if (before) saveTask(sql, { ...before, status: 'canceled', ended_at: iso(now) })
      return saveRoutine(sql, { ...next, owed: { due_at: iso(due), detected_at: iso(now) } })
    }
    if (before) {
      moveTask(sql, before, iso(due))
      return saveRoutine(sql, next)
    }
    const task = runOf(routine, due, now)
    saveRoutine(sql, addTask(sql, task) ? { ...next, ...begun(task) } : next)
  }

  const now = () => iso(clock.now())
  const look = () => store.read((sql) => lookAround(sql, now()))

  async function noteDue() {
    const readRule = await loadRules()
    // Others write between these steps.
    while (look().isDue) {
      await store.write((sql) => {
        const due = tasksThat(sql, 'pending').filter((task) => task.due <= now())
        for (const task of due) saveTask(sql, { ...task, status: 'queued', queued_at: now() })
        for (const routine of dueRoutines(sql, now(), atOnce)) fallDue(sql, routine, readRule)
      })
    }
  }

  /** The clock may have been set back since. */
  const isMine = ({ workspace: folder, queued_at: since = '' }: Task) =>
    folder === undefined || findFolder(folder) === workspace || Math.abs(clock.now() - Date.parse(since)) >= others

  /**
   * Of all Engines that could begin it, one gets it ready: hooks of the person hear of it once, and nobody else makes its
   * folder anew meanwhile. If that one dies, it is free again after a while.
   */
  const hold = (id: string, isHeld = false) =>
    store.write((sql) => {
      const task = loadTask(sql, id)
      if (task?.status !== 'queued' || !(isHeld || isMine(task))) return null
      const held = { ...task, queued_at: now() }
      saveTask(sql, held)
      return held
    })
  let heldNow: string | null = null

  async function beginQueued() {
    for (const queued of store.read((sql) => tasksThat(sql, 'queued')).filter(isMine)) {
      if (isOver) return
      if (!store.read((sql) => beginnings.canBegin(sql, queued))) continue
      const task = await hold(queued.id)
      if (!task) continue
      heldNow = task.id
      // What is wrong with one is told there, and keeps no other from its turn.
      const refusal = await beginnings.prepare(task).catch(String)
      heldNow = null
      if (isOver) return
      store.enter()
      const go = await store.write((sql) => beginnings.begin(sql, task, refusal))
      go?.()
    }
  }

  let beginning: Promise<void> | null = null
  /** Hooks of the person, or a large worktree, can take a minute. What falls due meanwhile must not be late for that. */
  async function beginSoon() {
    // It knows nothing of what has come since.
    if (beginning) await Promise.race([beginning, pause(clock, patience)])
    if (heldNow) await hold(heldNow, true)
    if (beginning) return
    beginning = beginQueued().finally(() => {
      beginning = null
    })
    // What fails later than anybody waits is tried again in the next round.
    beginning.catch(() => {})
    await Promise.race([beginning, pause(clock, patience)])
  }

  let trouble = ''
  /** Answers whether there will be anything more to do. */
  async function round(): Promise<boolean> {
    if (isOver) return false
    try {
      // As long as anything waits, there is a round each second.
      hasSlept ||= clock.now() - before > longestWait
      await retime()
      const { isDue, hasEnded, isWaiting } = look()
      if (isDue) await noteDue()
      if (hasSlept && isWaiting) await store.write(beginnings.wakeUp)
      hasSlept = false
      if (hasEnded) await store.write(settleTasks)
      if (isDue || isWaiting) await beginSoon()
      trouble = ''
      const { next, isUnderWay } = look()
      quietUntil = isUnderWay || next === undefined ? 0 : Date.parse(next)
      return isUnderWay || next !== undefined
    } catch (error) {
      // Every second the same, as long as the disk is full.
      if (String(error) !== trouble) log(`Could not begin what is due: ${String(error)}`)
      trouble = String(error)
      return true
    }
  }

  /** One after the other: what has just been asked for is looked at too. */
  const goRound = () => (rounds = rounds.then(round))

  function plan() {
    if (isOver) return
    planned ??= clock.after(onTheBeat(clock, 1000, 1000), async () => {
      planned = null
      // All day long, mostly.
      const isQuiet = clock.now() < quietUntil && knowsZone() && !wentBack()
      if (isQuiet || (await goRound())) plan()
    })
  }

  const off = store.changes.onOthersWrite(() => {
    quietUntil = 0
    plan()
  })
  plan()

  return {
    /** Begins at once what has just been asked for. */
    async now() {
      await Promise.race([goRound(), pause(clock, patience)])
      plan()
    },
    stop() {
      isOver = true
      off()
      planned?.()
    },
  }
}
