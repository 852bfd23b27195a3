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
  let unclear = ''

  /** Without a journal, which would want room on the disk, a transaction here is a lock and nothing else. */
  function open(engine: string) {
    const lock = openSql(pathOf(engine), 0)
    lock.exec('pragma journal_mode = memory')
    return lock
  }

  return {
    id,
    enter() {
      if (held) return
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      makePrivateFile(pathOf(id))
      const lock = open(id)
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
        other = open(engine)
        other.exec('begin immediate')
        other.exec('rollback')
        return true
      } catch (error) {
        // Anything but a held lock says nothing about its owner: it counts as living and is asked again later.
        if (!isBusy(error) && unclear !== engine)
          console.error(`Could not tell whether ${engine} lives: ${String(error)}`)
        if (!isBusy(error)) unclear = engine
        return false
      } finally {
        other?.close()
      }
    },
    bury: (engine) => rmSync(pathOf(engine), { force: true }),
  }
}

/**
 * Makes a file that only this person can read; the library would let others. One that is there already is not touched,
 * because opening and closing it would drop this process's locks on it.
 */
export function makePrivateFile(path: string) {
  try {
    closeSync(openSync(path, 'wx', 0o600))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
}
