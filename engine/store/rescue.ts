import {
  existsSync,
  mkdirSync,
  openSync,
  closeSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { makePrivateFile } from './alive.ts'
import { createLock } from './lock.ts'
import { existing, isDamaged, openSql, type Sql } from './sql.ts'
import { steps } from './steps.ts'

/** What belongs to a store file: SQLite's own two, and a copy of its first page. */
const parts = ['', '-wal', '-shm', '-first']

export type Rescue = ReturnType<typeof createRescue>

/**
 * Replaces a damaged store by a new one with everything that can still be read. The damaged one is moved aside first, so
 * that nobody goes on writing there. While there is no store, only who holds the lock may make one: an Engine that is
 * killed in the middle of this leaves the rest to the next.
 */
export function createRescue(path: string, clock: Clock) {
  const alone = createLock(`${path}-lock`, clock, { againMs: 50, patienceMs: 600_000 })
  const aside = `${path}-damaged`
  const old = join(aside, basename(path))

  function move() {
    for (const part of parts) if (existsSync(path + part)) renameSync(path + part, old + part)
  }

  function keep() {
    const kept = `${aside}-${new Date(clock.now()).toISOString().slice(0, 23).replaceAll(':', '-')}`
    renameSync(aside, kept)
    return kept
  }

  return {
    /** Makes the store when there is none. */
    make() {
      // Whoever waits for it says so too: a host gives up an Engine that is silent for long.
      if (existsSync(old)) console.error('The store is damaged. What can be read of it is taken over.')
      return alone(async () => {
        if (existsSync(path)) return
        if (!existsSync(old)) return makePrivateFile(path)
        move()
        const fresh = `${path}-new`
        if (!existsSync(`${old}-first`)) makeFirstPage(old)
        rmSync(fresh, { force: true })
        makePrivateFile(fresh)
        const saved = takeOver(old, fresh, new Date(clock.now()).toISOString())
        renameSync(fresh, path)
        console.error(`The store was damaged. Conversations saved: ${saved}. The damaged one: ${keep()}`)
      })
    },
    /** `isSame`: whether the file that is there now is the one that was found damaged. */
    moveAside: (isSame: () => boolean) =>
      alone(async () => {
        if (!isSame()) return
        if (existsSync(aside)) keep()
        mkdirSync(aside, { mode: 0o700 })
        move()
      }),
  }
}

/** Only the first page says where each table begins. It changes with the tables alone, so that a copy of it can stand in. */
export function copyFirstPage(sql: Sql, path: string) {
  const { hex } = sql.get<{ hex: string }>('select hex(data) as hex from sqlite_dbpage where pgno = 1')!
  const page = Buffer.from(hex, 'hex')
  const copy = `${path}-first`
  // The first hundred bytes are counters.
  if (existsSync(copy) && readFileSync(copy).subarray(100).equals(page.subarray(100))) return
  try {
    writeFileSync(`${copy}-new`, page, { mode: 0o600 })
    renameSync(`${copy}-new`, copy)
  } catch (error) {
    // Without room on the disk an Engine still starts.
    console.error(`The store's first page could not be copied: ${String(error)}`)
  }
}

/** The first stores had no copy of it, but all had the same tables, made in one go. */
function makeFirstPage(path: string) {
  const model = openSql(':memory:', 0)
  model.exec(`${steps[0]}; pragma user_version = 1`)
  copyFirstPage(model, path)
  model.close()
}

/** Only for a store that was given up: opening the file like this drops all locks that this process has on it. */
function putFirstPage(path: string) {
  const page = readFileSync(`${path}-first`)
  // Different counters here tell SQLite to count the pages itself.
  page.writeUInt32BE(page.readUInt32BE(92) + 1, 24)
  const file = openSync(path, 'r+')
  writeSync(file, page, 0, page.length, 0)
  closeSync(file)
}

/** Answers how many conversations the new file has. */
function takeOver(old: string, fresh: string, now: string): number {
  putFirstPage(old)
  const sql = openSql(fresh, 5)
  const attempt = (work: () => void) => {
    try {
      work()
      return true
    } catch (error) {
      if (isDamaged(error)) return false
      // A full disk, most likely: all of this is tried again at the next start.
      throw error
    }
  }
  // Nobody sees the new file before it is whole. The other pragma opens a file that has lost its end.
  sql.exec('pragma journal_mode = memory; pragma synchronous = off; pragma writable_schema = on')
  sql.run('attach ? as old', existing(old))
  const schema = sql.all<{ name: string; type: string; sql: string }>(
    'select name, type, sql from old.sqlite_schema where sql is not null order by rowid',
  )
  const tables = schema.filter(({ type }) => type === 'table')
  for (const table of tables) sql.exec(table.sql)
  const hasRowid = (table: { sql: string }) => !/without rowid/i.test(table.sql)
  for (const table of tables.filter(hasRowid)) copyRows(sql, table.name, attempt)
  // A conversation whose record is lost is still found by its first words.
  sql.run(
    `insert into threads (id, json, words, updated_at)
     select thread, '', ifnull((select substr(detail, 1, 200) from items where thread = last.thread order by n limit 1), ''),
     ifnull(iif(json_valid(json), json ->> '$.started_at', null), ?)
     from (select thread, json, max(n) from items group by thread) as last where thread not in (select id from threads)`,
    now,
  )
  const threads = sql.all<{ id: string }>('select id from threads')
  for (const table of tables.filter((table) => !hasRowid(table))) {
    const copy = `insert or ignore into main.${table.name} select * from old.${table.name} where thread = ?`
    for (const id of ['', ...threads.map(({ id }) => id)]) attempt(() => sql.run(copy, id))
  }
  for (const { type, sql: text } of schema) if (type === 'index') sql.exec(text)
  const { user_version: format } = sql.get<{ user_version: number }>('pragma old.user_version')!
  const { application_id: steps } = sql.get<{ application_id: number }>('pragma old.application_id')!
  sql.exec(`pragma synchronous = full; pragma user_version = ${format}; pragma application_id = ${steps}`)
  sql.close()
  return threads.length
}

const most = 4096

/** Reads around what is damaged, in ever smaller pieces, and then in ever larger steps: behind the last row nothing comes. */
function copyRows(sql: Sql, table: string, attempt: (work: () => void) => boolean) {
  const copy = `insert or ignore into main.${table} select * from old.${table} where rowid > ? and rowid <= ?`
  const next = `select min(rowid) as n from old.${table} where rowid > ?`
  let [from, piece, step] = [0, most, 1]
  while (from < Number.MAX_SAFE_INTEGER) {
    const isRead = attempt(() => {
      const row = sql.get<{ n: number | null }>(next, from)
      from = row?.n ? row.n - 1 : Number.MAX_SAFE_INTEGER
      sql.run(copy, from, from + piece)
    })
    if (isRead) [from, piece, step] = [from + piece, Math.min(most, piece * 2), 1]
    else if (piece > 1) piece /= 2
    else [from, step] = [from + Math.floor(step), step * 1.02]
  }
}
