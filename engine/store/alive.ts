import { randomUUID } from 'node:crypto'
import { closeSync, mkdirSync, openSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isBusy, openSql, type Sql } from './sql.ts'

/**
 * Tells living Engines from dead ones. Each that runs turns holds a lock on a file of its own, which the system takes
 * back at the moment of its death, even when programs that it started live on. Process ids would not do: they are
 * given again.
 */
export interface Alive {
  /** This Engine's name in the store. It counts as living from `enter` on. */
  readonly id: string
  /** Takes the lock. To be called before the first turn; later calls do nothing. */
  enter(): void
  /** Writes the entry that others judge by, in the same transaction as the first turn. */
  sign(sql: Sql, since: string): void
  /** Judges only Engines that are entered in the store: a file may look free a moment before its owner locks it. */
  isDead(id: string): boolean
  /** Removes the file of one that is dead or leaves, once its entry is gone. */
  bury(id: string): void
}

export function createAlive(folder: string): Alive {
  const id = `eng_${randomUUID().replaceAll('-', '')}`
  const pathOf = (engine: string) => join(folder, engine)
  let held: Sql | null = null

  return {
    id,
    enter() {
      if (held) return
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      // Made and closed before the lock exists: closing the file later would drop it.
      closeSync(openSync(pathOf(id), 'wx', 0o600))
      const lock = openSql(pathOf(id), 0)
      lock.exec('begin exclusive')
      held = lock
    },
    sign(sql, since) {
      sql.run('insert or ignore into engines (id, pid, since) values (?, ?, ?)', id, process.pid, since)
    },
    isDead(engine) {
      if (engine === id) return false
      let other: ReturnType<typeof openSql> | null = null
      try {
        mkdirSync(folder, { recursive: true, mode: 0o700 })
        other = openSql(pathOf(engine), 0)
        other.exec('begin immediate')
        other.exec('rollback')
        return true
      } catch (error) {
        // Anything but a held lock says nothing about its owner: it counts as living and is asked again later.
        if (!isBusy(error)) console.error(`Could not tell whether ${engine} lives: ${String(error)}`)
        return false
      } finally {
        other?.close()
      }
    },
    bury(engine) {
      for (const end of ['', '-journal']) rmSync(pathOf(engine) + end, { force: true })
    },
  }
}
