import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { readOrdinaryText } from '#engine/run/ordinary.ts'
import { makePrivateFile } from '#engine/store/alive.ts'
import { isBusy, openSql } from '#engine/store/sql.ts'

export type Turns = ReturnType<typeof createTurns>

/**
 * To be called with the path of a draft before it is made. Should this Engine die, the next one that has the lock
 * removes it.
 */
export type Note = (draft: string) => Promise<void>

/**
 * Lets one Engine at a time work on a file, among all that share the store. Each of the few locks stands for many files
 * and is never removed: whoever removes one that looks free lets two in. The system takes back those of the dead.
 */
export function createTurns(folder: string, patience = 15_000) {
  async function withLock<T>(name: string, work: (note: Note) => Promise<T>): Promise<T | 'busy'> {
    const lock = join(folder, name)
    const noted = lock + ofDraft
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    makePrivateFile(lock)
    const sql = openSql(lock, 0)
    try {
      const end = performance.now() + patience
      while (!take(sql)) {
        if (performance.now() > end) return 'busy'
        await wait(5)
      }
      await removeDraft(noted)
      try {
        // A full disk here is no reason not to write elsewhere.
        return await work((draft) => writeFile(noted, JSON.stringify(draft), { mode: 0o600 }).catch(() => {}))
      } finally {
        await rm(noted, { force: true })
      }
    } finally {
      sql.close()
    }
  }

  return {
    inTurn: <T>(file: string, work: (note: Note) => Promise<T>) =>
      withLock(createHash('sha256').update(file).digest('hex').slice(0, 1), work),
    /** Removes the drafts of all Engines that died. */
    async clear() {
      const names = await readdir(folder).catch(() => [])
      const noted = names.filter((name) => name.endsWith(ofDraft))
      await Promise.all(noted.map((name) => withLock(name.slice(0, -ofDraft.length), async () => {})))
    },
  }
}

const ofDraft = '.draft'

async function removeDraft(noted: string) {
  const text = await readOrdinaryText(noted).catch(() => null)
  if (text === null) return
  try {
    await rm(JSON.parse(text), { force: true })
  } catch {
    // Out of reach by now, or noted only in part, and then there was none yet.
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
