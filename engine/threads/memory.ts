import type { Memory } from '#engine/agent/provider.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Work } from './work.ts'

/** What the model of a conversation remembers, oldest first. */
export const memoryOf = (sql: Sql, thread: string): unknown[] =>
  sql
    .all<{ json: string }>(
      `select json from memory where thread = ?
       and n >= coalesce((select max(n) from memory where thread = ? and fresh), 0) order by n`,
      thread,
      thread,
    )
    .flatMap(({ json }) => readKept(json) ?? [])

interface Kept {
  thread: string
  turn: string
  messages: readonly unknown[]
  /** What lies before them counts no more. */
  anew?: boolean
}

export function addMemory(sql: Sql, { thread, turn, messages, anew = false }: Kept) {
  for (const [at, message] of messages.entries()) {
    const fresh = Number(anew && at === 0)
    sql.run(
      'insert into memory (thread, turn, fresh, json) values (?, ?, ?, ?)',
      ...[thread, turn, fresh, JSON.stringify(message)],
    )
  }
}

export function createMemory(work: Work): Memory {
  const place = { thread: work.threadId, turn: work.turnId }
  const keep = (messages: readonly unknown[], anew: boolean) =>
    work.commit((sql) => {
      addMemory(sql, { ...place, messages, anew })
      return []
    })
  return {
    read: () => work.read((sql) => memoryOf(sql, place.thread)),
    add: (messages) => keep(messages, false),
    renew: (messages) => keep(messages, true),
  }
}
