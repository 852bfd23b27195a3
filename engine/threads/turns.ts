/*
 * Keeps turns as rows, with the id, thread and status in columns and the rest as JSON, and builds
 * records from them again. The ids of a turn's items aren't saved with it: they are looked up or
 * handed in when it is read.
 */
import type { TurnRecord, TurnStatus } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import { itemIdsOf } from './items.ts'

export function saveTurn(sql: Sql, turn: TurnRecord) {
  // Which items it has is known from them.
  const { item_ids: _, ...rest } = turn
  // Saving a turn again leaves its `n` alone, and so its place in the order.
  sql.run(
    `insert into turns (thread, id, status, json) values (?, ?, ?, ?)
     on conflict (id) do update set status = excluded.status, json = excluded.json`,
    turn.thread_id,
    turn.id,
    turn.status,
    JSON.stringify(rest),
  )
}

interface Row {
  thread: string
  id: string
  status: TurnStatus
  json: string
}

/**
 * The columns come after the JSON and win over what it says; the two empty strings stand in where
 * it has no such field.
 */
const read = ({ thread, id, status, json }: Row, items: string[]): TurnRecord => ({
  input_summary: '',
  created_at: '',
  ...readKept<TurnRecord>(json),
  id,
  thread_id: thread,
  status,
  item_ids: items,
})

export function loadTurn(sql: Sql, thread: string, id: string): TurnRecord | null {
  const row = sql.get<Row>('select thread, id, status, json from turns where id = ? and thread = ?', id, thread)
  return row ? read(row, itemIdsOf(sql, id)) : null
}

/** When the turn before that one began; 0 for the first. */
export function turnBeforeBegan(sql: Sql, thread: string, id: string): number {
  // With turns at 3, 5 and 8, the id of the last leads to 5.
  const before = sql.get<Row>(
    'select thread, id, status, json from turns where thread = ? and n < (select n from turns where id = ?) order by n desc',
    thread,
    id,
  )
  // An empty date parses to NaN, which becomes 0 just as a missing row does.
  return (before && Date.parse(read(before, []).created_at)) || 0
}

/** Oldest first, with the ids of those `items` that are theirs. */
export function turnsOf(sql: Sql, thread: string, items: { id: string; turn_id: string }[]): TurnRecord[] {
  const ids = new Map<string, string[]>()
  for (const { id, turn_id } of items) {
    const list = ids.get(turn_id)
    if (list) list.push(id)
    else ids.set(turn_id, [id])
  }
  return sql
    .all<Row>('select thread, id, status, json from turns where thread = ? order by n', thread)
    .map((row) => read(row, ids.get(row.id) ?? []))
}
