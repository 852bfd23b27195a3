import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import { type Alive, createAlive, makePrivateFile } from './alive.ts'
import { type Changes, createChanges } from './changes.ts'
import { createCheckpoints } from './checkpoints.ts'
import { prepareTables } from './schema.ts'
import { isBusy, openSql, type Sql } from './sql.ts'
import { createWriter, type Writer } from './writer.ts'

/**
 * Everything that all Engines of a person know, in one file. No Engine calls another: who gets a request writes it
 * down, and whom it concerns reads it here.
 *
 * Nothing else in an Engine may ever open a file of this folder, not even to read it: closing that file would drop
 * every lock this process holds on it, and the next commits would be lost.
 */
export interface Store extends Writer {
  readonly alive: Alive
  readonly changes: Changes
  /** All that `look` reads is of one moment. It may be called again, so it only reads. */
  read<Result>(look: (sql: Sql) => Result): Result
  stop(): void
}

export async function openStore({ folder, clock }: { folder: string; clock: Clock }): Promise<Store> {
  const path = join(folder, 'store.db')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  makePrivateFile(path)
  const sql = openSql(path, 5)
  await patiently(clock, () => {
    sql.exec('pragma journal_mode = wal')
    sql.exec('pragma synchronous = normal')
    sql.exec('pragma wal_autocheckpoint = 0')
    prepareTables(sql)
  })
  const changes = createChanges({ log: `${path}-wal`, sql, clock })
  const checkpoints = createCheckpoints({ store: path, clock })
  const writer = createWriter({ sql, clock, tell: changes.tell })

  return {
    write(change) {
      checkpoints.written()
      return writer.write(change)
    },
    alive: createAlive(join(folder, 'engines')),
    changes,
    read(look) {
      for (let tries = 0; ; tries++) {
        try {
          sql.exec('begin')
          return look(sql)
        } catch (error) {
          // After an Engine was killed while it wrote, the next one tidies up and has the file for itself meanwhile.
          if (!isBusy(error) || tries > 100) throw error
        } finally {
          if (sql.inTransaction()) sql.exec('rollback')
        }
      }
    },
    stop() {
      // The connection stays open: closing the last one would remove the log, and a start on a full disk needs it.
      changes.stop()
      checkpoints.stop()
    },
  }
}

/** Several Engines may start at once, and the first one has the file for itself while it makes the tables. */
async function patiently(clock: Clock, work: () => void) {
  for (let tries = 0; ; tries++) {
    try {
      return work()
    } catch (error) {
      if (!isBusy(error) || tries > 500) throw error
      await pause(clock, 10)
    }
  }
}
