/** Missions as the store keeps them. */
import type { FileChange } from '#core/engine/agentRuns.ts'
import type { RunLifecycle } from '#core/engine/fleet.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Manner } from './profiles.ts'

/** What a worker says when it has finished. */
export interface Report {
  is_done: boolean
  summary: string
  /** The command that proves it. */
  check?: string | undefined
}

/** One worker at one task. By its id it is an agent of the coordinator's conversation. */
export interface Attempt {
  id: string
  /** Its number at this task, from 1. */
  number: number
  turn: string
  began_at: string
  ended_at?: string
  /** Missing while it is at work. */
  outcome?: 'completed' | 'failed' | 'cancelled' | 'interrupted'
  /** Its task is to be given up, not only its turn. */
  is_given_up?: boolean
  /** Another one follows it at once. */
  is_replaced?: boolean
  report?: Report
  error?: string
  /** What its check has come to. */
  check?: Check
  /** What it has changed. */
  changes?: FileChange[]
}

export interface Check {
  command: string
  exit_code: number | null
  output: string
  /** It ran after the last change, and found nothing wrong. */
  passed: boolean
}

export interface Task {
  id: string
  name: string
  objective: string
  instructions: string
  role: string
  /** A saved Vuzez ("vuzez:" and its id), or a profile ("member:" and its id). */
  agent_profile?: string | undefined
  /** That profile, as it was when the mission was made. */
  manner?: Manner | undefined
  model?: string | undefined
  provider?: string | undefined
  /** Nothing else may be changed. */
  writable_paths?: string[] | undefined
  status: 'enqueued' | 'leased' | 'completed' | 'failed' | 'cancelled'
  /** It waits until somebody starts it again. */
  is_held?: boolean
  /** All attempts go on in one conversation. */
  thread?: string
  attempts: Attempt[]
}

export interface Mission {
  id: string
  /** The conversation that it belongs to. */
  thread: string | null
  /** Of the Engine with which it was begun: there it is listed. */
  folder: string
  /** Where its workers work, if that is another one. */
  workspace?: string
  status: RunLifecycle
  /** The Engine that hands out its tasks; null while nobody is at work. */
  runner: string | null
  updated_at: string
  name: string
  labels: Record<string, string>
  workflow: { id: string; kind: string }
  roles: string[]
  max_workers: number
  tasks: Task[]
  /** As an agent of that conversation. One that has ended and begins again is another. */
  agent_id: string
  /** The turn after which it stands there. */
  origin_turn?: string | undefined
  /** That turn has called for it, and isn't over before it is. */
  is_called?: boolean
  /** Asks the person whether it is to go on. */
  question?: string | undefined
  /** The agent of that conversation knows how it has ended. */
  is_told?: boolean
  created_at: string
  started_at?: string
  completed_at?: string | undefined
}

interface Row {
  id: string
  thread: string | null
  folder: string
  status: RunLifecycle
  runner: string | null
  updated_at: string
  json: string
}

const columns = 'id, thread, folder, status, runner, updated_at, json'

/** None when it is damaged: nobody could tell what its workers were to do. */
function read({ json, ...row }: Row): Mission[] {
  const kept = readKept<Omit<Mission, keyof Row>>(json)
  return kept ? [{ ...kept, ...row }] : []
}

export function saveMission(sql: Sql, { id, thread, folder, status, runner, updated_at, ...rest }: Mission) {
  sql.run(
    `insert into missions (id, thread, folder, status, runner, updated_at, json) values (?, ?, ?, ?, ?, ?, ?)
     on conflict (id) do update set thread = excluded.thread, status = excluded.status, runner = excluded.runner,
     updated_at = excluded.updated_at, json = excluded.json`,
    ...([id, thread, folder, status, runner, updated_at, JSON.stringify(rest)] as const),
  )
}

export const loadMission = (sql: Sql, id: string): Mission | null => {
  const row = sql.get<Row>(`select ${columns} from missions where id = ?`, id)
  return (row && read(row)[0]) ?? null
}

/** Those of a folder, and those of a conversation wherever they were begun. The newest first. */
export const missionsIn = (sql: Sql, { folder, thread }: Pick<Mission, 'folder' | 'thread'>, limit: number) =>
  sql
    .all<Row>(
      `select ${columns} from missions where n in (
         select * from (select n from missions where folder = ? order by n desc limit ?) union
         select * from (select n from missions where thread = ? order by n desc limit ?)) order by n desc limit ?`,
      ...([folder, limit, thread, limit, limit] as const),
    )
    .flatMap(read)

/** In the order in which they were made. */
export const missionsOf = (sql: Sql, thread: string) =>
  sql.all<Row>(`select ${columns} from missions where thread = ? order by n`, thread).flatMap(read)

/** Those that the agent has called for in this turn. */
export const calledIn = (sql: Sql, { threadId, turnId }: { threadId: string; turnId: string }): Mission[] =>
  missionsOf(sql, threadId).filter((mission) => mission.is_called && mission.origin_turn === turnId)

/** Those of all folders that haven't ended, and the newest that ended not long ago. */
export const missionsSince = (sql: Sql, since: string, limit: number) =>
  sql
    .all<Row>(
      `select ${columns} from missions where thread is not null and (status in ('running', 'paused') or
       n in (select n from missions where thread is not null and updated_at >= ? order by n desc limit ?)) order by n`,
      since,
      limit,
    )
    .flatMap(read)

/** Those whose Engine is gone. */
export const orphans = (sql: Sql) =>
  sql
    .all<Row>(`select ${columns} from missions where runner is not null and runner not in (select id from engines)`)
    .flatMap(read)

/** The one that a question to the person is about. */
export const askedBy = (sql: Sql, question: string): Mission | null =>
  sql
    .all<Row>(`select ${columns} from missions where status = 'paused'`)
    .flatMap(read)
    .find((mission) => mission.question === question) ?? null

export const isAtWork = ({ status }: Pick<Task, 'status'>) => status === 'leased'

export const lastAttempt = ({ attempts }: Pick<Task, 'attempts'>) => attempts.at(-1)

/** The mission and the task of a worker, past or present. */
export function findWorker(sql: Sql, worker: string): { mission: Mission; task: Task; attempt: Attempt } | null {
  // Its id stands nowhere but in its mission.
  const rows = sql.all<Row>(`select ${columns} from missions where instr(json, ?) order by n desc`, `"${worker}"`)
  for (const mission of rows.flatMap(read)) {
    for (const task of mission.tasks) {
      const attempt = task.attempts.find(({ id }) => id === worker)
      if (attempt) return { mission, task, attempt }
    }
  }
  return null
}

/** What a conversation works on for a mission. */
export function taskOf(sql: Sql, leader: string, thread: string): { mission: Mission; task: Task } | null {
  for (const mission of missionsOf(sql, leader)) {
    const task = mission.tasks.find((one) => one.thread === thread)
    if (task) return { mission, task }
  }
  return null
}
