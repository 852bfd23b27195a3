/** Routines and tasks as the store keeps them. All times are ISO texts in UTC, so that they can be compared as they are. */
import type { RunStatus } from '#core/engine/automations.ts'
import type { ThreadSummary } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { loadTurn } from '#engine/threads/turns.ts'

/** Whom it asks, where it isn't whoever thinks in the conversation. */
export interface ModelChoice {
  model?: string | undefined
  model_provider?: string | undefined
  model_provider_id?: string | undefined
}

export interface Routine extends ModelChoice {
  id: string
  name: string
  prompt: string
  rrule: string
  /** When its rule began, as the clock on the wall showed it. */
  begins: string
  /** Where the computer was when `next_run_at` was worked out. */
  zone: string
  status: 'active' | 'paused'
  /** It was paused because its rule had no time left. */
  is_over?: boolean
  next_run_at?: string | undefined
  last_run_at?: string | undefined
  /** Its newest task. */
  latest?: string
  /** Gone with its conversation: then each run has one of its own. */
  destination_thread_id?: string | undefined
  /** As a real path. */
  folder: string
  /** The newest time that nobody could keep. */
  owed?: { due_at: string; detected_at: string } | undefined
  /** The person has skipped that one, and nothing ran since. */
  has_skipped?: boolean
  revision: number
}

/** A time at which something was due, and what became of it. */
export interface Task {
  id: string
  /** Null for a message of the person that is sent later. */
  routine: string | null
  due: string
  /** 'pending' until it is due. */
  status: RunStatus | 'pending'
  name?: string
  prompt: string
  workspace?: string | undefined
  /** The conversation that it was meant for, and the one in which it is done. */
  destination_thread_id?: string | undefined
  thread_id?: string
  turn_id?: string
  created_at: string
  /** A while after that, Engines of other folders may begin it too. */
  queued_at?: string
  started_at?: string
  ended_at?: string
  error?: string
  /** The person wants it to end. */
  is_stopped?: boolean
  /** When that run of its routine had begun which last came to its end: what is new since then is new to the person. */
  last_done_at?: string | undefined
}

/** A task as it stands, with what is known of its turn. */
export interface TaskNow extends Task {
  needs_person: boolean
}

/** So many runs of each routine are known, and of messages that were sent later. */
const mostEnded = 100

export const scheduleVersion = (sql: Sql) =>
  sql.get<{ value: string }>("select value from about where name = 'schedule'")?.value ?? ''

/** Whoever looks at what is scheduled looks again. */
const changed = (sql: Sql) => sql.run("update about set value = value + 1 where name = 'schedule'")

interface RoutineRow {
  id: string
  json: string
}

/** One that is damaged never runs again, so it is shown to nobody. */
const readRoutine = ({ id, json }: RoutineRow): Routine[] => {
  const kept = readKept<Routine>(json)
  return kept ? [{ ...kept, id }] : []
}

export function saveRoutine(sql: Sql, routine: Routine) {
  sql.run(
    `insert into routines (id, due, json) values (?, ?, ?)
     on conflict (id) do update set due = excluded.due, json = excluded.json`,
    routine.id,
    (routine.status === 'active' && routine.next_run_at) || null,
    JSON.stringify(routine),
  )
  changed(sql)
}

export const loadRoutine = (sql: Sql, id: string): Routine | null => {
  const row = sql.get<RoutineRow>('select id, json from routines where id = ?', id)
  return (row && readRoutine(row)[0]) ?? null
}

export const allRoutines = (sql: Sql) =>
  sql.all<RoutineRow>('select id, json from routines order by n').flatMap(readRoutine)

export const activeRoutines = (sql: Sql) =>
  sql.all<RoutineRow>('select id, json from routines where due is not null').flatMap(readRoutine)

/** The first so many, the longest due first. */
export function dueRoutines(sql: Sql, now: string, limit: number) {
  const rows = sql.all<RoutineRow>(
    'select id, json from routines where due <= ? order by due limit ?',
    ...([now, limit] as const),
  )
  // A damaged one would be due for ever.
  for (const row of rows) if (!readRoutine(row).length) sql.run('update routines set due = null where id = ?', row.id)
  return rows.flatMap(readRoutine)
}

/** What it is at work on goes on. */
export function removeRoutine(sql: Sql, id: string) {
  sql.run("delete from tasks where routine = ? and status <> 'running'", id)
  sql.run('delete from routines where id = ?', id)
  changed(sql)
}

interface TaskRow {
  id: string
  routine: string | null
  due: string
  status: Task['status']
  json: string
}

const columns = 'id, routine, due, status, json'
const readTask = ({ json, ...row }: TaskRow): Task => ({
  prompt: '',
  created_at: row.due,
  ...readKept<Task>(json),
  ...row,
})

/** False when there was one for this time already. */
export function addTask(sql: Sql, { id, routine, due, status, ...rest }: Task): boolean {
  const isNew = sql.run(
    'insert or ignore into tasks (id, routine, due, status, json) values (?, ?, ?, ?, ?)',
    ...([id, routine, due, status, JSON.stringify(rest)] as const),
  )
  const ended = "routine is ? and status in ('completed', 'failed', 'canceled')"
  sql.run(
    `delete from tasks where ${ended} and n <= (select n from tasks where ${ended} order by n desc limit 1 offset ?)`,
    ...([routine, routine, mostEnded] as const),
  )
  changed(sql)
  return isNew > 0
}

export function saveTask(sql: Sql, { id, status, routine: _, due: __, ...rest }: Task) {
  sql.run('update tasks set status = ?, json = ? where id = ?', status, JSON.stringify(rest), id)
  changed(sql)
}

/** It waits since an earlier time, and counts for this one from now on. */
export function moveTask(sql: Sql, { id }: Task, due: string) {
  sql.run('update or ignore tasks set due = ? where id = ?', due, id)
  changed(sql)
}

export const loadTask = (sql: Sql, id: string): Task | null => {
  const row = sql.get<TaskRow>(`select ${columns} from tasks where id = ?`, id)
  return row ? readTask(row) : null
}

/** The longest due first. */
export const tasksThat = (sql: Sql, are: 'pending' | 'queued' | 'running') =>
  sql.all<TaskRow>(`select ${columns} from tasks where status = ? order by due, n`, are).map(readTask)

/** The newest first: of a routine, of messages sent later (null), or of both. Messages that aren't done with go before. */
export const latestTasks = (sql: Sql, of: string | null | undefined, limit: number) =>
  sql
    .all<TaskRow>(
      `select ${columns} from tasks where ${of === undefined ? '? is null' : 'routine is ?'} order by ${of === null ? "status in ('pending', 'queued', 'running') desc, " : ''}n desc limit ?`,
      of ?? null,
      limit,
    )
    .map(readTask)

/** When the work ended that was done last, while we ran. What was cut off says nothing of that. */
export function lastEnd(sql: Sql, thread: ThreadSummary | null): number {
  const turns = latestTasks(sql, undefined, mostEnded).map(({ thread_id: of, turn_id: id }) => ({ of, id }))
  turns.push({ of: thread?.id, id: thread?.latest_turn_id })
  const ends = turns.map(({ of, id }) => {
    const turn = of && id ? loadTurn(sql, of, id) : null
    return turn?.ended_at && (turn.status !== 'interrupted' || turn.was_stopped) ? Date.parse(turn.ended_at) : 0
  })
  return Math.max(...ends)
}

/** The newest run that came to its end. */
export const lastDone = (sql: Sql, routine: string) =>
  latestTasks(sql, routine, mostEnded).find((task) => task.turn_id && lookAt(sql, task).status === 'completed')

/** There is one at most. */
export const unfinishedRun = (sql: Sql, routine: string) =>
  sql
    .all<TaskRow>(`select ${columns} from tasks where status in ('queued', 'running') and routine = ?`, routine)
    .map(readTask)
    .find((task) => !hasEnded(lookAt(sql, task)))

export const hasEnded = ({ status }: Pick<Task, 'status'>) => ['completed', 'failed', 'canceled'].includes(status)

const cutOff = 'Ridavuz was closed before this was done.'

export const sessionGone = 'The session that this was meant for no longer exists.'

/** Its conversation was deleted. It will never be sent, and nobody stays for it. */
export const isLost = (sql: Sql, { status, destination_thread_id: id }: Task) =>
  status === 'pending' && !(id && sql.get('select 1 as found from threads where id = ?', id))

const waitsForPerson = (sql: Sql, thread: string) => (loadThread(sql, thread)?.pending_attention_count ?? 0) > 0

/** How it stands with its turn: who works on that knows nothing of tasks. */
export function lookAt(sql: Sql, task: Task): TaskNow {
  const { thread_id: thread, turn_id: id, destination_thread_id: target } = task
  // Something else may be asked there, and nothing begins before that is answered.
  if (task.status === 'queued' && target) return { ...task, needs_person: waitsForPerson(sql, target) }
  if (task.status !== 'running' || !thread || !id) return { ...task, needs_person: false }
  if (sql.get<{ status: string }>('select status from turns where id = ?', id)?.status === 'in_progress') {
    return { ...task, needs_person: waitsForPerson(sql, thread) }
  }
  const turn = loadTurn(sql, thread, id)
  const ended = { ...task, needs_person: false, ended_at: turn?.ended_at ?? task.due }
  // Its conversation was deleted since.
  if (!turn || turn.status === 'completed') return { ...ended, status: 'completed' }
  if (turn.status === 'interrupted' && (turn.was_stopped || task.is_stopped)) return { ...ended, status: 'canceled' }
  return { ...ended, status: 'failed', error: turn.error ?? cutOff }
}

const endedTasks = (sql: Sql) =>
  tasksThat(sql, 'running')
    .map((task) => lookAt(sql, task))
    .filter(hasEnded)

/** Notes what has ended since. */
export function settleTasks(sql: Sql) {
  for (const { needs_person: _, ...task } of endedTasks(sql)) saveTask(sql, task)
}

/** What there is to do. `next` is when the next thing falls due; while anything is under way, all can change before. */
export function lookAround(sql: Sql, now: string) {
  const due = sql.get<{ due: string }>('select due from routines where due is not null order by due limit 1')?.due
  const pending = sql.get<{ due: string }>("select due from tasks where status = 'pending' order by due limit 1")?.due
  const open = sql.all<{ status: string }>("select distinct status from tasks where status in ('queued', 'running')")
  const [next] = [due, pending].filter((at) => at !== undefined).sort()
  return {
    isDue: next !== undefined && next <= now,
    isWaiting: open.some(({ status }) => status === 'queued'),
    hasEnded: open.some(({ status }) => status === 'running') && endedTasks(sql).length > 0,
    isUnderWay: open.length > 0,
    next,
  }
}
