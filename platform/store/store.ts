/** All that the platform remembers, in one file. No second platform can open it. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { openSql, type Sql } from '#engine/store/sql.ts'
import { steps } from './steps.ts'

export interface Store extends Pick<Sql, 'all' | 'get' | 'run'> {
  /** Keeps all of it or, if it throws, nothing. Within another one it is a part of that. */
  write<Result>(act: () => Result): Result
  /** Runs once everything before it is kept: whoever is told of a change can ask for it. */
  afterwards(act: () => void): void
  close(): void
}

/** Without a folder nothing outlives the process. */
export function openStore(folder: string | null): Store {
  if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 })
  // A transaction without a journal is a lock and nothing else. The system frees it when this process dies.
  const lock = openSql(folder ? join(folder, 'lock') : ':memory:', 1000)
  lock.exec('pragma journal_mode = memory; begin exclusive')
  const sql = openSql(folder ? join(folder, 'platform.db') : ':memory:', 1000)
  // What is deleted is overwritten too: people are told that it is gone.
  sql.exec('pragma journal_mode = wal; pragma synchronous = normal; pragma secure_delete = on')
  let later: (() => void)[] = []

  function write<Result>(act: () => Result): Result {
    if (sql.inTransaction()) return act()
    sql.exec('begin immediate')
    let result: Result
    try {
      result = act()
      sql.exec('commit')
    } catch (error) {
      later = []
      if (sql.inTransaction()) sql.exec('rollback')
      throw error
    }
    const told = later
    later = []
    for (const tell of told) tell()
    return result
  }

  write(() => {
    const { user_version: done } = sql.get<{ user_version: number }>('pragma user_version')!
    for (const step of steps.slice(done)) sql.exec(step)
    if (done < steps.length) sql.exec(`pragma user_version = ${steps.length}`)
  })
  return {
    ...sql,
    write,
    afterwards(act) {
      if (sql.inTransaction()) later.push(act)
      else act()
    },
    close() {
      sql.close()
      lock.exec('rollback')
      lock.close()
    },
  }
}
