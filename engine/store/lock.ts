import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { type Clock, pause } from '#core/clock.ts'
import { makePrivateFile } from './alive.ts'
import { isBusy, openSql, type Sql } from './sql.ts'

/** Does the work alone, among all processes that name the same file. The system frees the lock of one that dies. */
export type Alone = <Result>(work: () => Promise<Result>) => Promise<Result>

export function createLock(path: string, clock: Clock, { againMs = 10, patienceMs = 20_000 } = {}): Alone {
  let lock: Sql | null = null
  let last: Promise<unknown> = Promise.resolve()

  /** Without a journal a transaction writes nothing: it is a lock and no more. */
  function open() {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    makePrivateFile(path)
    const made = openSql(path, 0)
    made.exec('pragma journal_mode = memory')
    return made
  }

  async function take(): Promise<Sql> {
    for (const late = clock.elapsed() + patienceMs; ; ) {
      try {
        lock ??= open()
        lock.exec('begin exclusive')
        return lock
      } catch (error) {
        if (!isBusy(error) || clock.elapsed() > late) throw error
        await pause(clock, againMs)
      }
    }
  }

  return (work) => {
    const run = last.then(async () => {
      const held = await take()
      try {
        return await work()
      } finally {
        held.exec('rollback')
      }
    })
    last = run.catch(() => {})
    return run
  }
}
