import { accessSync, constants, existsSync, mkdirSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import { type Alive, createAlive } from './alive.ts'
import { type Changes, createChanges } from './changes.ts'
import { createCheckpoints } from './checkpoints.ts'
import { copyFirstPage, createRescue, type Rescue } from './rescue.ts'
import { createReserve, type Reserve } from './reserve.ts'
import { prepareTables } from './schema.ts'
import { existing, isBusy, isDamaged, openSql, type Sql } from './sql.ts'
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
  /** For the last words of turns, once the disk is full. */
  readonly reserve: Pick<Reserve, 'release'>
  /** To be called before anything begins that must come to an end, whatever becomes of this Engine or of the disk. */
  enter(): void
  /** All that `look` reads is of one moment. It may be called again, so it only reads. */
  read<Result>(look: (sql: Sql) => Result): Result
  stop(): void
}

export interface StoreNeeds {
  folder: string
  clock: Clock
  /** The store was damaged, and another takes its place. This one is of no more use, and neither is who works with it. */
  replaced?(): void
}

export async function openStore({ folder, clock, replaced = () => {} }: StoreNeeds): Promise<Store> {
  const path = join(folder, 'store.db')
  makeFolder(folder)
  const rescue = createRescue(path, clock)
  const { sql, isInPlace } = await openSound(path, rescue, clock)

  function check() {
    if (isInPlace()) return
    replaced()
    throw new Error('The store was damaged, and another Engine has replaced it.')
  }

  /** Damage that shows only now. The next Engine that starts takes over what can be read. */
  function judge(error: unknown) {
    if (isDamaged(error)) void rescue.moveAside(isInPlace).then(replaced)
    return error
  }

  const changes = createChanges({ log: `${path}-wal`, sql, clock, check })
  const checkpoints = createCheckpoints({ store: path, clock })
  const writer = createWriter({ sql, clock, check, tell: changes.tell })
  const alive = createAlive(join(folder, 'engines'))
  const reserve = createReserve(join(folder, 'reserve'))

  return {
    write(change) {
      checkpoints.written()
      return writer.write(change).catch((error) => Promise.reject(judge(error)))
    },
    alive,
    changes,
    reserve,
    enter() {
      alive.enter()
      reserve.hold()
    },
    read(look) {
      // Whoever writes can ask others, who read what is being written.
      if (sql.inTransaction()) return look(sql)
      for (let tries = 0; ; tries++) {
        try {
          sql.exec('begin')
          return look(sql)
        } catch (error) {
          // After an Engine was killed while it wrote, the next one tidies up and has the file for itself meanwhile.
          if (!isBusy(error) || tries > 100) throw judge(error)
        } finally {
          if (sql.inTransaction()) sql.exec('rollback')
        }
      }
    },
    stop() {
      changes.stop()
      checkpoints.stop()
      // The last Engine leaves an empty log, so that damage there costs nothing. The connection stays open: closing it
      // would remove the file, and a start on a full disk needs that.
      try {
        sql.exec('pragma wal_checkpoint(truncate)')
      } catch (error) {
        console.error(`The store's log could not be emptied: ${String(error)}`)
      }
    },
  }
}

function makeFolder(folder: string) {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
  } catch (error) {
    // On a disk that can only be read Node misses a folder. The nearest one that is there tells the reason.
    let there = folder
    while (!existsSync(there)) there = dirname(there)
    accessSync(there, constants.W_OK)
    throw error
  }
}

async function openSound(path: string, rescue: Rescue, clock: Clock) {
  const fileAt = () => statSync(path, { bigint: true, throwIfNoEntry: false })?.ino
  for (let tries = 0; ; tries++) {
    if (!existsSync(path)) await rescue.make()
    const file = fileAt()
    const isInPlace = () => fileAt() === file
    try {
      const sql = openSql(existing(path), 5)
      await patiently(clock, () => {
        sql.exec('pragma journal_mode = wal')
        sql.exec('pragma synchronous = normal')
        sql.exec('pragma wal_autocheckpoint = 0')
        prepareTables(sql)
      })
      copyFirstPage(sql, path)
      if (isInPlace()) return { sql, isInPlace }
    } catch (error) {
      // Another Engine may have moved it aside meanwhile.
      if (isInPlace() && (!isDamaged(error) || tries > 2)) throw error
      if (isInPlace()) await rescue.moveAside(isInPlace)
    }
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
