import type { EngineEvent, ItemMetadata, ItemRecord } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import { addSaid } from './said.ts'

export interface ItemRow {
  n: number
  first_seq: number | null
  json: string
  metadata: string | null
  detail: string | null
}

const columns = 'n, first_seq, json, metadata, detail'

/** `firstSeq`: the item is a text that is still being written, and from this event on its text is in the deltas. */
export function saveItem(sql: Sql, thread: string, item: ItemRecord, firstSeq: number | null = null) {
  const { detail = null, metadata, ...rest } = item
  const more = metadata ? JSON.stringify(metadata) : null
  const json = JSON.stringify(rest)
  sql.run(
    `insert into items (thread, turn, id, kind, status, first_seq, size, json, metadata, detail)
     values (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
     on conflict (id) do update set status = excluded.status, first_seq = excluded.first_seq, size = excluded.size,
     json = excluded.json, metadata = excluded.metadata, detail = excluded.detail`,
    thread,
    item.turn_id,
    item.id,
    item.kind,
    item.status,
    firstSeq,
    json.length + (detail?.length ?? 0) + (more?.length ?? 0),
    json,
    more,
    detail,
  )
  if (item.kind === 'user_message' && detail) addSaid(sql, thread, detail)
}

/** The item with all of its text, also while that is being written. */
export function readItem(sql: Sql, row: ItemRow): ItemRecord {
  const kept = readKept<ItemRecord>(row.json)
  const isWhole = kept?.id && kept.turn_id && kept.kind && kept.status
  const item = isWhole ? kept : { summary: '', ...kept, ...placeOf(sql, row.n) }
  const written = row.first_seq === null ? '' : textSince(sql, row.n, item.id, row.first_seq)
  if (row.detail !== null || written) item.detail = (row.detail ?? '') + written
  const metadata = row.metadata === null ? undefined : readKept<ItemMetadata>(row.metadata)
  if (metadata) item.metadata = metadata
  return item
}

/** What the store knows of an item beside its record. */
const placeOf = (sql: Sql, n: number) =>
  sql.all<Pick<ItemRecord, 'id' | 'turn_id' | 'kind' | 'status'>>(
    'select id, turn as turn_id, kind, status from items where n = ?',
    n,
  )[0]!

function textSince(sql: Sql, n: number, item: string, seq: number) {
  const rows = sql.all<{ json: string }>(
    'select json from events where thread = (select thread from items where n = ?) and seq >= ? order by seq',
    n,
    seq,
  )
  let text = ''
  for (const { json } of rows) {
    if (!json.startsWith('{"event":"item.delta"')) continue
    const event = readKept<EngineEvent>(json)
    if (event?.item_id === item) text += event.payload?.delta ?? ''
  }
  return text
}

export const loadItem = (sql: Sql, id: string): ItemRecord | null => {
  const row = sql.get<ItemRow>(`select ${columns} from items where id = ?`, id)
  return row ? readItem(sql, row) : null
}

/** Those of a turn that have not ended, in their order. */
export const openItems = (sql: Sql, thread: string, turn: string): ItemRecord[] =>
  sql
    .all<ItemRow>(
      `select ${columns} from items where thread = ? and turn = ? and status in ('queued', 'in_progress') order by n`,
      thread,
      turn,
    )
    .map((row) => readItem(sql, row))

/** What people have said to each other during a turn. */
export const asidesIn = (sql: Sql, turn: string): ItemRecord[] =>
  sql
    .all<ItemRow>(
      `select ${columns} from items
       where turn = ? and kind = 'user_message' and instr(metadata, '"for_people":true') order by n`,
      turn,
    )
    .map((row) => readItem(sql, row))

/** Without words that nobody heard: they went back to the person, who may have said them again. */
export const itemsBefore = (sql: Sql, thread: string, turn: string, since = ''): ItemRecord[] =>
  sql
    .all<ItemRow>(
      `select ${columns} from items
       where thread = ? and n < (select min(n) from items where turn = ?)
       and n >= coalesce((select min(n) from items where turn = ?), 0) and status != 'canceled' order by n`,
      thread,
      turn,
      since,
    )
    .map((row) => readItem(sql, row))

export const itemIdsOf = (sql: Sql, turn: string) =>
  sql.all<{ id: string }>('select id from items where turn = ? order by n', turn).map((row) => row.id)

export const lastItemId = (sql: Sql, thread: string) =>
  sql.get<{ id: string }>('select id from items where thread = ? order by n desc limit 1', thread)?.id
