/** The calls of a conversation, by the ids under which their changes are kept. */
import type { ItemKind, ItemMetadata, ItemStatus } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import { wasLeftWaiting } from '#engine/threads/asks.ts'

export interface CallItem {
  id: string
  kind: ItemKind
  status: ItemStatus
}

/** Those of a turn that may have changed files. A copied turn names those of the old one. */
export const callsOf = (sql: Sql, thread: string, turn: string): CallItem[] => read(sql, thread, turn, '')

/** One of them. Only what has its id in it is read: beside the others lies all that they were given. */
export const callOf = (sql: Sql, thread: string, turn: string, call: string): CallItem | undefined =>
  read(sql, thread, turn, JSON.stringify(call)).find(({ id }) => id === call)

/**
 * Of one that nothing is known of: what was refused or failed has written nothing, or it would be. Nor has a tool that is
 * neither a command nor writes files, such as a question: before any other begins, it is noted.
 */
export const hasDoneNothing = (sql: Sql, thread: string, turn: string, { id, kind, status }: CallItem): boolean =>
  kind === 'tool_call' || status === 'failed' || wasLeftWaiting(sql, thread, turn, id)

const read = (sql: Sql, thread: string, turn: string, words: string): CallItem[] =>
  sql
    .all<{ kind: ItemKind; status: ItemStatus; metadata: string | null }>(
      `select kind, status, metadata from items
       where thread = ? and turn = ? and kind in ('tool_call', 'file_change', 'command_execution')
       and (? = '' or instr(metadata, ?)) order by n`,
      thread,
      turn,
      words,
      words,
    )
    .flatMap(({ metadata, ...item }) => {
      const id = metadata === null ? undefined : readKept<ItemMetadata>(metadata)?.tool_use_id
      return id ? [{ id, ...item }] : []
    })
