import type { ItemRecord, ThreadSnapshot } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import { openAsks } from './asks.ts'
import { lastSeq } from './events.ts'
import { grantsFor } from './grants.ts'
import { type ItemRow, readItem } from './items.ts'
import { everything, fits, limitFor, planFor, type Size, shorten } from './shorten.ts'
import { loadThread } from './threads.ts'
import { turnsOf } from './turns.ts'

/** In characters. Pages refuse an answer of four times this size, and read every conversation on the screen whole. */
const largest = 7_000_000

/** The conversation as a page loads it. `latest_seq` fits it exactly when all is read in one transaction. */
export function readSnapshot(sql: Sql, id: string): ThreadSnapshot | null {
  const thread = loadThread(sql, id)
  if (!thread) return null
  const asks = openAsks(sql, id)
  const items = readItems(sql, id)
  return {
    thread,
    turns: turnsOf(sql, id, items),
    items,
    latest_seq: lastSeq(sql, id),
    pending_approvals: asks.flatMap((ask) => (ask.kind === 'approval' ? [ask.record] : [])),
    pending_user_inputs: asks.flatMap((ask) => (ask.kind === 'question' ? [ask.record] : [])),
    approval_grants: grantsFor(sql, id),
  }
}

function readItems(sql: Sql, thread: string): ItemRecord[] {
  const all = sql.get<{ size: number | null; count: number }>(
    'select sum(size) as size, count(*) as count from items where thread = ?',
    thread,
  )
  const plan = fits(all?.size ?? 0, all?.count ?? 0, largest)
    ? everything
    : planFor(sql.all<Size>('select n, kind, size from items where thread = ? order by n', thread), largest)
  const rows = sql.all<ItemRow & Size>(
    `select n, kind, size, id, thread, first_seq, json, metadata, substr(detail, 1, case
     when n >= ? or first_seq is not null then 1000000000 when kind in ('user_message', 'agent_message', 'agent_reasoning') then ? else ? end) as detail
     from items where thread = ? and n >= ? order by n`,
    plan.recent,
    plan.texts,
    plan.tools,
    thread,
    plan.first,
  )
  return rows.map((row) => {
    const item = readItem(sql, row)
    const limit = limitFor(plan, row)
    // What is still being written goes on with the next event, so it has to be whole.
    return row.size > limit && row.first_seq === null ? shorten(item, limit) : item
  })
}
