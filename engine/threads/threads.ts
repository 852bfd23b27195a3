import type { ThreadSummary } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Writing } from '#engine/store/writer.ts'

export const loadThread = (sql: Sql, id: string): ThreadSummary | null => {
  const row = sql.get<{ json: string }>('select json from threads where id = ?', id)
  return row ? JSON.parse(row.json) : null
}

/** What a search looks through. */
const wordsOf = (thread: ThreadSummary) =>
  [thread.title, thread.preview, thread.branch, thread.workspace].filter(Boolean).join('\n').toLowerCase()

export function saveThread(sql: Sql, thread: ThreadSummary) {
  sql.run(
    `insert into threads (id, json, archived, words, updated_at) values (?, ?, ?, ?, ?)
     on conflict (id) do update set json = excluded.json, archived = excluded.archived, words = excluded.words,
     updated_at = excluded.updated_at`,
    thread.id,
    JSON.stringify(thread),
    thread.archived ? 1 : 0,
    wordsOf(thread),
    thread.updated_at,
  )
}

export interface Listing {
  limit: number
  archived?: boolean
  ids?: string[]
  /** All of its words have to occur. */
  search?: string
}

/** Newest first. Answered from an index: no conversation is opened for a list. */
export function listThreads(sql: Sql, { limit, archived = false, ids, search }: Listing): ThreadSummary[] {
  const words = search?.toLowerCase().split(/\s+/).filter(Boolean) ?? []
  const tests = [
    ...(archived || ids ? [] : ['archived = 0']),
    ...(ids ? [`id in (${ids.map(() => '?').join(', ')})`] : []),
    ...words.map(() => 'instr(words, ?) > 0'),
  ]
  const rows = sql.all<{ json: string }>(
    `select json from threads ${tests.length ? `where ${tests.join(' and ')}` : ''}
     order by updated_at desc, rowid desc limit ?`,
    ...(ids ?? []),
    ...words,
    limit,
  )
  return rows.map((row) => JSON.parse(row.json))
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

/** The conversation and all that belongs to it. */
export function removeThread(sql: Writing, id: string) {
  for (const table of ['turns', 'items', 'events', 'asks', 'operations']) {
    sql.run(`delete from ${table} where thread = ?`, id)
  }
  // What was allowed for a folder outlives the conversation in which it was allowed.
  sql.run('delete from grants where thread = ? and workspace is null', id)
  sql.run('delete from threads where id = ?', id)
  sql.changed(id)
}
