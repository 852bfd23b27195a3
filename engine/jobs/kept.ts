/** Jobs as the store keeps them. */
import type { JobOperation, JobPurpose } from '#core/engine/jobs.ts'
import type { Sql } from '#engine/store/sql.ts'

export type EndedAs = Extract<JobOperation, { status: 'completed' }>['job_status']

export interface KeptJob {
  id: string
  thread: string
  /** Under which it was asked for. */
  key: string
  /** Where it runs. */
  workspace: string
  purpose: JobPurpose
  /** 'Rejected' for one that never ran: what it was meant for wasn't there. */
  status: EndedAs | 'Running' | 'Rejected'
  exit_code: number | null
  command: string
  /** Of the request. */
  fingerprint: string
  /** The Engine that runs it. */
  runner: string | null
  created_at: number
  updated_at: number
  output: string
  errors: string
}

/** In place of a fingerprint: nobody has asked for it, the agent has left it running. */
export const ofAgent = 'agent'

/** So many that have ended are known, and of the newest what they have written. */
const mostEnded = 200
const mostOutputs = 40

const plain =
  'n, id, thread, key, workspace, purpose, status, exit_code, command, fingerprint, runner, created_at, updated_at'
/** Lists show the end of it. */
const lastLetters = 2000
const withEnds = `${plain}, substr(output, -${lastLetters}) as output, substr(errors, -${lastLetters}) as errors`

export const lastOf = (text: string) => text.slice(-lastLetters)

export function addJob(sql: Sql, job: KeptJob) {
  sql.run(
    `insert into jobs
     (id, thread, key, workspace, purpose, status, command, fingerprint, runner, created_at, updated_at, listed)
     values (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ...[job.id, job.thread, job.key, job.workspace, job.purpose, job.status],
    ...[job.command, job.fingerprint, job.runner, job.created_at, job.updated_at],
    // Lists of requests don't have it.
    Number(job.fingerprint !== ofAgent),
  )
  const newest = 'select n from jobs where runner is null order by n desc limit 1 offset ?'
  sql.run(`delete from jobs where runner is null and n <= (${newest})`, mostEnded)
  sql.run(
    `update jobs set output = '', errors = '' where runner is null and n <= (${newest}) and output || errors <> ''`,
    mostOutputs,
  )
}

export interface Ending {
  status: EndedAs
  exitCode: number | null
  output: string
  errors: string
}

export const endJob = (sql: Sql, id: string, { status, exitCode, output, errors }: Ending, at: number) =>
  sql.run(
    `update jobs set status = ?, exit_code = ?, output = ?, errors = ?, updated_at = ?, runner = null, stopping = 0
     where id = ? and runner is not null`,
    ...[status, exitCode, output, errors, at, id],
  )

/** What an Engine has started ends with it, however it died. */
export const endJobsOf = (sql: Sql, engine: string, at: number) =>
  sql.run("update jobs set status = 'Killed', updated_at = ?, runner = null, stopping = 0 where runner = ?", at, engine)

export const jobByKey = (sql: Sql, key: string) =>
  sql.get<KeptJob>(`select ${plain}, output, errors from jobs where key = ?`, key) ?? null

export const jobById = (sql: Sql, id: string) =>
  sql.get<KeptJob>(`select ${plain}, output, errors from jobs where id = ?`, id) ?? null

/** Whether somebody wants its end; null when it has ended, or went with its conversation. */
export const isStopping = (sql: Sql, id: string): boolean | null => {
  const row = sql.get<{ stopping: number }>('select stopping from jobs where id = ? and runner is not null', id)
  return row ? row.stopping === 1 : null
}

export const askToStop = (sql: Sql, id: string) =>
  sql.run('update jobs set stopping = 1 where id = ? and runner is not null', id)

/** Every request that is known, the oldest first. Of one conversation, or of all. */
export const listOperations = (sql: Sql, thread: string | null): KeptJob[] =>
  sql.all<KeptJob>(
    `select ${plain}, '' as output, '' as errors from jobs where listed = 1 and (? is null or thread = ?) order by n`,
    thread,
    thread,
  )

/** Those that run, and of the others the newest that somebody may want to look at. Those of its workers are its own. */
export const listJobs = (sql: Sql, thread: string | null): KeptJob[] =>
  sql.all<KeptJob>(
    `select ${withEnds} from jobs where n in (
       select n from jobs where (? is null or thread in (select ? union all select id from threads where leader = ?))
       and (listed = 1 or fingerprint = '${ofAgent}')
       and (runner is not null or (purpose <> 'command' and status <> 'Rejected')) order by runner is null, n desc limit 30
     ) order by n`,
    thread,
    thread,
    thread,
  )

/** Of what the agent has left running there, what has ended. */
export const endedSince = (sql: Sql, thread: string, since: number) =>
  sql.all<Pick<KeptJob, 'command' | 'exit_code'>>(
    `select command, exit_code from jobs
     where thread = ? and fingerprint = '${ofAgent}' and runner is null and updated_at >= ? order by n`,
    thread,
    since,
  )

/** The Engines that run any. */
export const runnersOfJobs = (sql: Sql) =>
  sql.all<{ runner: string }>('select distinct runner from jobs where runner is not null').map(({ runner }) => runner)

/** Of a folder that is gone. Who knows the key can still ask how it ended. */
export const forgetFolder = (sql: Sql, folder: string) =>
  sql.run("update jobs set listed = 0 where workspace = ? and purpose = 'archive' and runner is null", folder)

/** A name for the place where jobs are kept. After damage it may have lost its own. */
export const placeOfJobs = (sql: Sql): string =>
  sql.get<{ value: string }>("select value from about where name = 'jobs'")?.value ?? 'jobs'
