import { setImmediate } from 'node:timers/promises'
import { type Clock, pause } from '#core/clock.ts'
import { isBusy, type Sql } from './sql.ts'

/** What a change is written with. */
export interface Writing extends Sql {
  /** Something happened in this conversation: whoever follows it is told after the commit. */
  changed(thread: string): void
}

export interface Writer {
  /**
   * Runs `change` in a transaction of its own, after those asked for before. What it throws undoes all of it and comes
   * back to the caller; once the answer is here, the change is kept, and followers of what it changed were told.
   */
  write<Result>(change: (sql: Writing) => Result): Promise<Result>
}

interface WriterNeeds {
  sql: Sql
  clock: Clock
  /** Throws when the store is no longer the one that everybody uses. */
  check(): void
  tell(thread: string): void
}

interface Job {
  change: (sql: Writing) => unknown
  done(result: unknown): void
  failed(error: unknown): void
}

export function createWriter({ sql, clock, check, tell }: WriterNeeds): Writer {
  const waiting: Job[] = []
  const changed = new Set<string>()
  const writing: Writing = { ...sql, changed: (thread) => void changed.add(thread) }
  let working = false

  async function work() {
    working = true
    for (let job = waiting[0]; job; job = waiting[0]) {
      try {
        sql.exec('begin immediate')
      } catch (error) {
        if (isBusy(error)) {
          // Whoever writes may have been stopped in the middle of it. Waiting inside the library would stop all else.
          await pause(clock, 1)
          continue
        }
        waiting.shift()
        job.failed(error)
        continue
      }
      waiting.shift()
      try {
        check()
        changed.clear()
        const result = job.change(writing)
        sql.exec('commit')
        // Once more: whoever replaces it may have read it before the commit.
        check()
        for (const thread of changed) tell(thread)
        job.done(result)
      } catch (error) {
        // Some errors, a full disk among them, have ended the transaction already.
        if (sql.inTransaction()) sql.exec('rollback')
        job.failed(error)
      }
      // A queue that only ever waits for promises would keep timers and sockets from their turn.
      await setImmediate()
    }
    working = false
  }

  return {
    write: (change) =>
      new Promise((done, failed) => {
        waiting.push({ change, done: done as Job['done'], failed })
        if (!working) void work()
      }),
  }
}
