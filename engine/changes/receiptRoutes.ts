/*
 * Serves the receipt of a whole thread or of one of its turns. Both routes first check, within a
 * single `store.read`, that what was asked for exists, then pass the thread and the turn, or null
 * for all turns, to `write`. That gathers the calls, looks up by `tool_use_id` what each has
 * changed, and hands both with the turns to `receiptOf`, which makes the text.
 */
import { receiptLines } from '#core/engine/git.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, type Route } from '#engine/http/route.ts'
import type { ItemMetadata, ItemRecord } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { noThread, noTurn } from '#engine/threads/routes/needs.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { turnsOf } from '#engine/threads/turns.ts'
import { isTold, loadCall } from './records.ts'
import { receiptOf } from './receipt.ts'

export const receiptRoutes = ({ store }: { store: Store }): Route[] =>
  answers(receiptLines, {
    'GET /v1/threads/{id}/receipt': ({ params: { id } }) =>
      store.read((sql) => (loadThread(sql, id) ? ok(write(sql, id, null)) : noThread())),
    'GET /v1/threads/{id}/turns/{turn}/receipt': ({ params: { id, turn } }) =>
      store.read((sql) => {
        if (!loadThread(sql, id)) return noThread()
        // The turn must be one of this thread. Otherwise the answer would be a receipt saying that
        // nothing was done.
        return turnsOf(sql, id, []).some((one) => one.id === turn) ? ok(write(sql, id, turn)) : noTurn()
      }),
  })

/** Of one turn, or of all. */
function write(sql: Sql, thread: string, turn: string | null): string {
  const items = callsIn(sql, thread, turn)
  const calls = items.flatMap(({ metadata }) =>
    metadata?.tool_use_id ? (loadCall(sql, metadata.tool_use_id) ?? []) : [],
  )
  // Files go by when their calls ended, as `receiptOf` takes the first and last change of a path
  // from this order. A call from 5 to 20 comes after one from 10 to 12; one without an end goes by
  // its beginning.
  return receiptOf({
    turns: turnsOf(sql, thread, []).filter(({ id }) => turn === null || id === turn),
    items,
    files: calls
      .toSorted((a, b) => (a.ended ?? a.began) - (b.ended ?? b.began))
      .flatMap(({ files }) => files?.filter(isTold) ?? []),
  })
}

/** Without what they have brought. */
const callsIn = (sql: Sql, thread: string, turn: string | null): ItemRecord[] =>
  sql
    .all<Pick<ItemRecord, 'id' | 'turn_id' | 'kind' | 'status'> & { json: string; metadata: string | null }>(
      `select id, turn as turn_id, kind, status, json, metadata from items
       where thread = ? and turn = ifnull(?, turn) and kind in ('tool_call', 'file_change', 'command_execution') order by n`,
      thread,
      turn,
    )
    .map(({ json, metadata, ...item }) => ({
      ...{ summary: '', ...readKept<ItemRecord>(json), ...item },
      metadata: (metadata === null ? undefined : readKept<ItemMetadata>(metadata)) ?? {},
    }))
