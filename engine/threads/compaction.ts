import type { ItemRecord, TurnRecord } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Writing } from '#engine/store/writer.ts'
import { cut } from './cut.ts'
import { addEvents, type NewEvent } from './events.ts'
import { newId } from './ids.ts'
import { type ItemRow, readItem, saveItem } from './items.ts'
import { loadTurn, saveTurn } from './turns.ts'

const longestMessage = 400
const longestDigest = 12_000

/** What whoever thinks is told of a conversation: its last digest stands for all that came before. */
export function sinceCompaction(items: ItemRecord[]): ItemRecord[] {
  const digest = items.findLastIndex((item) => item.kind === 'context_compaction')
  return items.slice(Math.max(0, digest))
}

export function lastDigest(sql: Sql, thread: string): ItemRecord | undefined {
  const row = sql.get<ItemRow>(
    `select n, first_seq, json, null as metadata, detail from items
     where thread = ? and kind = 'context_compaction' order by n desc limit 1`,
    thread,
  )
  return row && readItem(sql, row)
}

const lettersPerToken = 4

/** As the model last counted them. A digest that it hasn't read yet can only be guessed. */
export function tokensInUse(
  turns: readonly Pick<TurnRecord, 'id' | 'context_tokens'>[],
  digest?: Pick<ItemRecord, 'turn_id' | 'detail'>,
): number {
  const since = turns.slice(
    Math.max(
      0,
      turns.findIndex(({ id }) => id === digest?.turn_id),
    ),
  )
  const counted = since.findLast((turn) => turn.context_tokens)?.context_tokens
  return counted ?? Math.ceil((digest?.detail?.length ?? 0) / lettersPerToken)
}

/** What was counted in its turn before it holds no more. */
export function addDigest(sql: Sql, place: { thread: string; turn: string }, detail: string, at: string): NewEvent {
  const item: ItemRecord = {
    id: newId('item'),
    turn_id: place.turn,
    kind: 'context_compaction',
    status: 'completed',
    summary: 'Earlier messages were condensed to make room.',
    detail,
    started_at: at,
    ended_at: at,
  }
  saveItem(sql, place.thread, item)
  const turn = loadTurn(sql, place.thread, place.turn)
  if (turn) saveTurn(sql, { ...turn, context_tokens: undefined })
  return { event: 'item.completed', turn_id: item.turn_id, item_id: item.id, payload: { item } }
}

function lineOf({ kind, detail = '' }: ItemRecord): string {
  if (kind === 'context_compaction') return detail
  const who = kind === 'user_message' ? 'Person' : 'Agent'
  return `${who}: ${cut(detail.replace(/\s+/g, ' ').trim(), longestMessage)}`
}

/**
 * Ends the conversation's last turn with a digest of what was said; the work in between is left out. The transcript keeps
 * everything. `reason` is what the person wants remembered.
 */
export function compact(sql: Writing, thread: string, turn: string, reason: string, at: string) {
  const said = sql
    .all<ItemRow>(
      `select n, first_seq, json, null as metadata, detail from items
       where thread = ? and kind in ('user_message', 'agent_message', 'context_compaction') and status != 'canceled'
       order by n`,
      thread,
    )
    .map((row) => readItem(sql, row))
  const lines = sinceCompaction(said).map(lineOf).join('\n').split('\n')
  if (reason) lines.push(`To keep in mind: ${cut(reason, 2000)}`)
  // The newest are kept.
  let room = longestDigest
  const tooOld = lines.findLastIndex((line) => (room -= line.length + 1) < 0)
  addEvents(sql, thread, [addDigest(sql, { thread, turn }, lines.slice(tooOld + 1).join('\n'), at)], at)
}
