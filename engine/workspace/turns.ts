import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { makePrivateFile } from '#engine/store/alive.ts'
import { isBusy, openSql } from '#engine/store/sql.ts'

/**
 * Lets one Engine at a time work on a file, among all that share the store. Each of the few locks stands for many files
 * and is never removed: whoever removes one that looks free lets two in. The system takes back those of the dead.
 */
export function createTurns(folder: string, patience = 15_000) {
  return async function inTurn<T>(file: string, work: () => Promise<T>): Promise<T | 'busy'> {
    const lock = join(folder, createHash('sha256').update(file).digest('hex').slice(0, 1))
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    makePrivateFile(lock)
    const sql = openSql(lock, 0)
    try {
      const end = performance.now() + patience
      while (!take(sql)) {
        if (performance.now() > end) return 'busy'
        await wait(5)
      }
      return await work()
    } finally {
      sql.close()
    }
  }
}

function take(sql: ReturnType<typeof openSql>): boolean {
  try {
    // Without a journal, which would want room on the disk, a transaction here is a lock and nothing else.
    sql.exec('pragma journal_mode = memory; begin exclusive')
    return true
  } catch (error) {
    if (isBusy(error)) return false
    throw error
  }
}
