import type { EngineEvent } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Writing } from '#engine/store/writer.ts'
import { tellLeader } from './helpers.ts'

export interface NewEvent {
  event: string
  turn_id?: string
  item_id?: string
  payload: Record<string, unknown>
}

/** So many can be told again to a reader who was away; a reader who missed more loads the conversation anew. */
const kept = 20_000
const removedAtOnce = 500

export const lastSeq = (sql: Sql, thread: string) =>
  sql.get<{ seq: number | null }>('select max(seq) as seq from events where thread = ?', thread)?.seq ?? 0

/** Numbers them without a gap, so that each one's number tells its predecessor. Answers the last number. */
export function addEvents(sql: Writing, thread: string, events: NewEvent[], at: string): number {
  sql.changed(thread)
  const before = lastSeq(sql, thread)
  let seq = before
  for (const { event, turn_id, item_id, payload } of events) {
    const full: EngineEvent = {
      event,
      seq: seq + 1,
      previous_seq: seq,
      thread_id: thread,
      ...(turn_id ? { turn_id } : {}),
      ...(item_id ? { item_id } : {}),
      timestamp: at,
      payload,
    }
    seq++
    sql.run('insert into events (thread, seq, json) values (?, ?, ?)', thread, seq, JSON.stringify(full))
  }
  const told = tellLeader(sql, thread, events, at)
  if (told?.events.length) addEvents(sql, told.leader, told.events, at)
  if (Math.floor(seq / removedAtOnce) !== Math.floor(before / removedAtOnce)) removeOld(sql, thread, seq)
  return seq
}

function removeOld(sql: Sql, thread: string, seq: number) {
  // A reply that is still being written has part of its text in its events alone.
  const open = sql.get<{ seq: number | null }>(
    "select min(first_seq) as seq from items where thread = ? and status in ('queued', 'in_progress')",
    thread,
  )
  const until = Math.min(seq - kept, (open?.seq ?? seq) - 1)
  if (until > 0) sql.run('delete from events where thread = ? and seq <= ?', thread, until)
}

/** The next ones after `seq`, at most 500, as the texts that go out. */
export const eventsAfter = (sql: Sql, thread: string, seq: number) =>
  sql.all<{ seq: number; json: string }>(
    'select seq, json from events where thread = ? and seq > ? order by seq limit 500',
    thread,
    seq,
  )
