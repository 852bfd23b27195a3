import type { Clock } from '#core/clock.ts'
import { isFull } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import type { Writing } from '#engine/store/writer.ts'
import { endTurns } from './endings.ts'

/** Pages have words of their own for it. */
export const diskIsFull = 'The disk is full.'

/**
 * Writes what the person must not lose, or wait for. On a full disk there is some room left for it, once. Nothing could
 * be kept of what comes next, so in the same moment all turns end, and say why.
 */
export async function writeSurely<Result>(
  { store, clock }: { store: Pick<Store, 'write' | 'reserve'>; clock: Clock },
  change: (sql: Writing) => Result,
): Promise<Result> {
  try {
    return await store.write(change)
  } catch (error) {
    if (!isFull(error)) throw error
    return store.write((sql) => {
      const result = change(sql)
      endTurns(sql, null, { status: 'failed', error: diskIsFull, at: new Date(clock.now()).toISOString() })
      // At the last moment: whatever fills the disk would take this too.
      if (!store.reserve.release()) throw error
      return result
    })
  }
}
