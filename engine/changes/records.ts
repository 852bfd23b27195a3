/** What the store knows of the changes of each call. */
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'

export interface ChangedFile {
  /** From the folder, with "/". */
  path: string
  change: 'added' | 'modified' | 'deleted'
  added: number | null
  removed: number | null
  /** SHA-256 of the file before and after; links have one too. Null where there was none, and where it is too large. */
  before: string | null
  after: string | null
  /** The old file is kept, as this one of the call. A new one goes back to nothing, which needs no keeping. */
  kept: number | null
  executable?: true | undefined
  /** Its rights, where git would give it others. */
  mode?: number | undefined
  /** It was a link. What is kept says where that led. */
  wasLink?: true | undefined
  /** Whether it can be run now, where that has changed. */
  runs?: boolean | undefined
  /** Git leaves it out, so it is told only where it has gone. */
  ignored?: true
  diff: string | null
  cut?: true
}

/** Programs write all day into files that git ignores. People hear of those only when they go. */
export const isTold = ({ ignored, change }: { ignored?: boolean; change: ChangedFile['change'] }): boolean =>
  !ignored || change === 'deleted'

/** What a call has done that no changed file tells. Folders have a "/" at their end. */
export interface Beside {
  /** Ignored, and too much to be kept. */
  lost?: string[] | undefined
  /** Folders without a file. */
  gone?: string[]
  made?: string[]
}

export interface CallRecord {
  thread: string
  turn: string
  call: string
  folder: string
  began: number
  /** Null while it is at work, or was when its Engine died. A tool that writes a file begins and ends in one moment. */
  ended: number | null
  /** Of what is kept: old files and patches. */
  size: number
  /** Null: nobody can tell what it has changed. */
  files: ChangedFile[] | null
  truncated: boolean
  beside?: Beside | null
  /** Somebody has taken these files back: they are what they were before, or gone. */
  left?: Pick<ChangedFile, 'path' | 'change'>[] | undefined
}

interface TakenBack extends Pick<CallRecord, 'turn' | 'folder' | 'size'> {
  at: number
  /** `before`: null for a file that wasn't there. */
  steps: readonly { path: string; before: object | null }[]
}

/** For files that somebody has taken back: what they held before that. */
export const keptBy = (owner: Pick<CallRecord, 'thread' | 'call'>, { at, steps, ...given }: TakenBack): CallRecord => ({
  ...{ ...owner, ...given, began: at, ended: at, files: [], truncated: false },
  left: steps.map(({ path, before }) => ({ path, change: before ? 'modified' : 'deleted' })),
})

interface Row extends Omit<CallRecord, 'files' | 'truncated' | 'beside' | 'left'> {
  json: string
}

const read = ({ thread, turn, call, folder, began, ended, size, json }: Row): CallRecord => {
  const { files = null, truncated = false, beside = null, left } = readKept<Partial<CallRecord>>(json) ?? {}
  return { thread, turn, call, folder, began, ended, size, files, truncated, beside, left }
}

const columns = 'thread, turn, call, folder, began, ended, size, json'

export const saveCall = (sql: Sql, { files, truncated, beside, left, ...row }: CallRecord) =>
  sql.run(
    `insert into changes (${columns}) values (?, ?, ?, ?, ?, ?, ?, ?)
     on conflict (call) do update set ended = excluded.ended, size = excluded.size, json = excluded.json`,
    ...[row.thread, row.turn, row.call, row.folder, row.began, row.ended, row.size],
    JSON.stringify({ files, truncated, ...(beside && { beside }), left }),
  )

/** Also one that was copied from another conversation, where it is kept. */
export const loadCall = (sql: Sql, call: string): CallRecord | null => {
  const row = sql.get<Row>(`select ${columns} from changes where call = ?`, call)
  return row ? read(row) : null
}

/** Whether a conversation has changed files there, which is then one of its folders, also when it works elsewhere by now. */
export const hasChangedIn = (sql: Sql, thread: string, folder: string): boolean =>
  sql.get('select n from changes where thread = ? and folder = ? limit 1', thread, folder) !== undefined

/** Other calls that were at work since then, in any folder. */
export const callsSince = (sql: Sql, { call, began }: Pick<CallRecord, 'call' | 'began'>): CallRecord[] =>
  sql
    .all<Row>(
      `select ${columns} from changes where call <> ? and
       (ended >= ? or ended is null and thread in (select id from threads where runner is not null))`,
      call,
      began,
    )
    .map(read)

/** Commands of the person that prepare a folder or clear it away. */
export const jobsSince = (sql: Sql, began: number) =>
  sql
    .all<{ folder: string }>(
      `select workspace as folder from jobs
       where purpose in ('setup', 'archive') and (runner is not null or updated_at >= ?)`,
      began,
    )
    .map(({ folder }) => folder)

/**
 * Gives up old files and patches, the oldest first, until no more than `most` bytes are kept. Which files a call has changed
 * stays known. Answers whose copies are to be removed.
 */
export function makeRoom(sql: Sql, most: number): CallRecord[] {
  let { total } = sql.get<{ total: number }>('select ifnull(sum(size), 0) as total from changes where size > 0')!
  const gone: CallRecord[] = []
  while (total > most) {
    const row = sql.get<Row>(`select ${columns} from changes where size > 0 order by n limit 1`)
    if (!row) break
    const record = read(row)
    total -= record.size
    const files = record.files?.map((file) => ({ ...file, diff: null, cut: true as const })) ?? null
    saveCall(sql, { ...record, size: 0, files })
    gone.push(record)
  }
  return gone
}
