/*
 * Keeps the messages of a conversation's model as rows that are only ever added. A renewal deletes
 * nothing: it marks its first row as fresh, and reading starts at the latest such row, or at the
 * beginning if there is none.
 */
import type { Memory } from '#engine/agent/provider.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import { addDigest } from './compaction.ts'
import type { Work } from './work.ts'

/** What the model of a conversation remembers, oldest first. */
export const memoryOf = (sql: Sql, thread: string): ReturnType<Memory['read']> =>
  sql
    .all<{ turn: string; json: string }>(
      `select turn, json from memory where thread = ?
       and n >= coalesce((select max(n) from memory where thread = ? and fresh), 0) order by n`,
      thread,
      thread,
    )
    .flatMap(({ turn, json }) => {
      const message = readKept(json)
      // One unreadable row is left out, and the rest still count.
      return message === undefined ? [] : [{ turn, message }]
    })

interface Kept {
  thread: string
  turn: string
  messages: readonly unknown[]
  /** What lies before them counts no more. */
  anew?: boolean
}

export function addMemory(sql: Sql, { thread, turn, messages, anew = false }: Kept) {
  for (const [at, message] of messages.entries()) {
    // Only the first message is marked. With three marked, reading would start at the third and
    // lose two. An empty list marks nothing, so the older messages go on counting.
    const fresh = Number(anew && at === 0)
    sql.run(
      'insert into memory (thread, turn, fresh, json) values (?, ?, ?, ?)',
      ...[thread, turn, fresh, JSON.stringify(message)],
    )
  }
}

export function createMemory(work: Work): Memory {
  const place = { thread: work.threadId, turn: work.turnId }
  return {
    read: () => work.read((sql) => memoryOf(sql, place.thread)),
    add: (messages) =>
      work.commit((sql) => {
        addMemory(sql, { ...place, messages })
        return []
      }),
    renew: (messages, digest) =>
      work.commit((sql, at) => {
        addMemory(sql, { ...place, messages, anew: true })
        // Added in the same commit as the messages that it belongs to.
        return digest === undefined ? [] : [addDigest(sql, place, digest, at)]
      }),
  }
}
