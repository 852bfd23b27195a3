import type { Sql } from './sql.ts'
import { steps } from './steps.ts'

/** Engines refuse a higher one, so it stays as long as older ones can work with the store. */
const format = 1

/** Writes nothing when all steps are done: on a full disk an Engine must still be able to start and to read. */
export function prepareTables(sql: Sql, wanted: readonly string[] = steps) {
  if (stepsDone(sql) >= wanted.length) return
  sql.exec('begin immediate')
  try {
    // Another Engine may have done them while this one waited.
    const missing = wanted.slice(stepsDone(sql))
    for (const step of missing) sql.exec(step)
    if (missing.length) sql.exec(`pragma user_version = ${format}; pragma application_id = ${wanted.length}`)
    sql.exec('commit')
  } catch (error) {
    if (sql.inTransaction()) sql.exec('rollback')
    throw error
  }
}

/** Their count is in the other number that SQLite keeps for a program. The first stores have had one step and no count. */
function stepsDone(sql: Sql) {
  const found = sql.get<{ user_version: number }>('pragma user_version')?.user_version ?? 0
  if (found > format) throw new Error('The store was written by a newer version of Ridavuz.')
  const count = sql.get<{ application_id: number }>('pragma application_id')?.application_id ?? 0
  return Math.max(found, count)
}
