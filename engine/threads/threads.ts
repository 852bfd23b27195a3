import type { ThreadSummary } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Writing } from '#engine/store/writer.ts'
import { occurs, wordsIn } from './said.ts'

interface Row {
  id: string
  json: string
  words: string
  updated_at: string
}

const columns = 'id, json, words, updated_at'

/** Without its record a conversation still has its messages, and is found by what a search finds it by. */
const read = ({ id, json, words, updated_at }: Row): ThreadSummary => ({
  archived: false,
  pending_attention_count: 0,
  unread: false,
  dirty: false,
  created_at: updated_at,
  updated_at,
  ...(readKept<ThreadSummary>(json) ?? { preview: words.split('\n', 1)[0] }),
  id,
})

export const loadThread = (sql: Sql, id: string): ThreadSummary | null => {
  const row = sql.get<Row>(`select ${columns} from threads where id = ?`, id)
  return row ? read(row) : null
}

/** Its first message stands for it until it has a name. */
export function titleOf(sql: Sql, id: string): string | null {
  const thread = loadThread(sql, id)
  return thread?.title || thread?.preview || null
}

/** What a search looks through, beside what was said. */
function wordsOf({ title, preview, branch, workspace }: ThreadSummary) {
  const names = [title, preview, branch, workspace].filter(Boolean).join('\n')
  return `${names.toLowerCase()}\n${wordsIn(names).join(' ')}`
}

export function saveThread(sql: Sql, thread: ThreadSummary) {
  sql.run(
    `insert into threads (id, json, archived, words, updated_at, leader) values (?, ?, ?, ?, ?, ?)
     on conflict (id) do update set json = excluded.json, archived = excluded.archived, words = excluded.words,
     updated_at = excluded.updated_at`,
    thread.id,
    JSON.stringify(thread),
    thread.archived ? 1 : 0,
    wordsOf(thread),
    thread.updated_at,
    thread.helps?.thread ?? null,
  )
}

/** Of those that lists show. */
export const newestThread = (sql: Sql) =>
  sql.get<{ id: string }>('select id from threads where leader is null order by rowid desc limit 1')?.id ?? null

export interface Listing {
  limit: number
  archived?: boolean
  ids?: string[]
  /** All of its words have to occur, in names or in what the person has said. */
  search?: string
}

/** Newest first. Answered from an index: no conversation is opened for a list. */
export function listThreads(sql: Sql, { limit, archived = false, ids, search }: Listing, now: string): ThreadSummary[] {
  const words = (search?.split(/\s+/) ?? []).filter(Boolean).map(occurs)
  const tests = [
    ...(archived || ids ? [] : ['archived = 0']),
    // Who works for another one is found by its name alone.
    ...(ids ? [] : ['leader is null']),
    ...(ids ? [`id in (${ids.map(() => '?').join(', ')})`] : []),
    // Those that live elsewhere are listed by whoever has them.
    "not exists (select 1 from moves where moves.thread = threads.id and moves.kind in ('away', 'in'))",
    ...words.map(({ test }) => test),
  ]
  const find = (when: string) => {
    const rows = sql.all<Row>(
      `select ${columns} from threads where ${[...tests, `updated_at ${when} ?`].join(' and ')}
       order by updated_at desc, rowid desc limit ?`,
      ...(ids ?? []),
      ...words.flatMap(({ values }) => values),
      now,
      limit,
    )
    return rows.map(read)
  }
  const [known, ahead] = [find('<='), find('>')]
  if (!ahead.length) return known
  const all = [...known, ...ahead.map((thread) => backFromFuture(sql, thread, now))]
  return all.toSorted((a, b) => Date.parse(b.updated_at) - Date.parse(a.updated_at)).slice(0, limit)
}

/**
 * After the computer's clock was ahead, a time may still lie in the future. It counts as now, or as just before the next
 * thing that happened in any conversation by a clock that was right again.
 */
function backFromFuture(sql: Sql, thread: ThreadSummary, now: string): ThreadSummary {
  const next = sql.get<{ at: string }>(
    `select iif(json_valid(json), json_extract(json, '$.started_at'), null) as at from items
     where n > (select max(n) from items where thread = ?) and at <= ? order by n limit 1`,
    thread.id,
    now,
  )
  const at = next ? new Date(Date.parse(next.at) - 1).toISOString() : now
  const { last_prompt_at: asked } = thread
  return { ...thread, updated_at: at, ...(asked && asked > at && { last_prompt_at: at }) }
}

export interface Running {
  runner: string
  turn: string
  /** The person asked for an end. */
  stopping: boolean
}

/** Who works on it just now. */
export function runningIn(sql: Sql, thread: string): Running | null {
  const row = sql.get<{ runner: string | null; turn: string; stopping: number }>(
    'select runner, turn, stopping from threads where id = ?',
    thread,
  )
  return row?.runner ? { runner: row.runner, turn: row.turn, stopping: row.stopping === 1 } : null
}

export const setRunning = (sql: Sql, thread: string, running: Running | null) =>
  sql.run(
    'update threads set runner = ?, turn = ?, stopping = ? where id = ?',
    running?.runner ?? null,
    running?.turn ?? null,
    running?.stopping ? 1 : 0,
    thread,
  )

/** All tables that have rows of conversations, also those of newer Engines. */
const tablesOfThreads = (sql: Sql) =>
  sql.all<{ name: string }>(`
    select tables.name as name from sqlite_schema as tables, pragma_table_info(tables.name) as columns
    where tables.type = 'table' and columns.name = 'thread' and tables.name <> 'grants'`)

/** The conversation and all that belongs to it. Answers which ones are gone: those that worked for it go too. */
export function removeThread(sql: Writing, id: string): string[] {
  const helpers = sql.all<{ id: string }>('select id from threads where leader = ?', id)
  const gone = helpers.flatMap((helper) => removeThread(sql, helper.id))
  for (const { name } of tablesOfThreads(sql)) sql.run(`delete from "${name}" where thread = ?`, id)
  // What was allowed for a folder outlives the conversation in which it was allowed.
  sql.run('delete from grants where thread = ? and workspace is null', id)
  sql.run('delete from threads where id = ?', id)
  sql.changed(id)
  return [...gone, id]
}
