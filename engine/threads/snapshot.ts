import type { ItemRecord, ThreadSnapshot } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import { openAsks } from './asks.ts'
import { lastSeq } from './events.ts'
import { grantsFor } from './grants.ts'
import { answeredToHelpers, askedByHelpers, withPosture } from './helpers.ts'
import { type ItemRow, readItem } from './items.ts'
import { everything, fits, limitFor, planFor, type Size, shorten } from './shorten.ts'
import { loadThread } from './threads.ts'
import { turnsOf } from './turns.ts'
import { isElsewhere } from './whereabouts.ts'

/** Up to here, in characters, a conversation goes out whole. Pages read every one that they show at once. */
const usual = 7_000_000
/** In bytes. Hosts hand on no answer above 33,554,432, and some characters of what tools said take more than one there. */
const most = 28_000_000

/** The conversation as a page loads it. `latest_seq` fits it exactly when all is read in one transaction. */
export function readSnapshot(sql: Sql, id: string): ThreadSnapshot | null {
  const found = loadThread(sql, id)
  if (!found || isElsewhere(sql, id)) return null
  const thread = withPosture(sql, found)
  const asks = openAsks(sql, id)
  const helpers = askedByHelpers(sql, id)
  const { items, from } = readItems(sql, id)
  return {
    thread,
    turns: turnsOf(sql, id, items),
    items: from ? withGap(items, from) : items,
    latest_seq: lastSeq(sql, id),
    pending_approvals: [...asks.flatMap((ask) => (ask.kind === 'approval' ? [ask.record] : [])), ...helpers.approvals],
    answered_approvals: answeredToHelpers(sql, id),
    pending_user_inputs: [
      ...asks.flatMap((ask) => (ask.kind === 'question' ? [ask.record] : [])),
      ...helpers.questions,
    ],
    approval_grants: grantsFor(sql, id).map(({ record }) => record),
  }
}

const isWords = "kind in ('user_message', 'agent_message', 'agent_reasoning')"

/** The most that SQLite keeps in one value. */
const longest = 1_000_000_000
/** A text is read as bytes, since letters end at a zero byte. Enough of them that the cut in the middle of a letter is never seen. */
const bytesFor = (letters: number) => Math.min(letters * 3, longest)

/** `from` is the first item from which on nothing is missing, if something is. */
function readItems(sql: Sql, thread: string): { items: ItemRecord[]; from?: string } {
  const all = sql.get<{ size: number | null; count: number }>(
    'select sum(size) as size, count(*) as count from items where thread = ?',
    thread,
  )
  const plan = fits(all?.size ?? 0, all?.count ?? 0, usual) ? everything : planFor(sizesOf(sql, thread), usual, most)
  // What makes the metadata of a message long are its pictures.
  const rows = sql.all<ItemRow & { size: number; words: 0 | 1 }>(
    `select n, size, ${isWords} as words, first_seq, json,
     case when kind = 'user_message' and n < ? and octet_length(metadata) > 10000 then '{"truncated":true}' else metadata end as metadata,
     substr(cast(detail as blob), 1, case when ${isWords} or first_seq is not null or n >= ? then ${longest} when n < ? then ? else ? end) as detail
     from items where thread = ? and n >= case when ${isWords} then ? else ? end order by n`,
    plan.pictures,
    plan.recent,
    plan.oldUntil,
    bytesFor(plan.old),
    bytesFor(plan.newer),
    thread,
    plan.words,
    plan.tools,
  )
  const items = rows.map((row) => {
    const item = readItem(sql, row)
    const limit = limitFor(plan, row.n)
    // What is still being written goes on with the next event, so it has to be whole.
    return row.words || row.size <= limit || row.first_seq !== null ? item : shorten(item, limit)
  })
  const wholeFrom = Math.max(plan.words, plan.tools, plan.pictures)
  // The last item stays the last: pages say by its name how far the person has read.
  return { items, from: wholeFrom ? items.at(rows.findIndex(({ n }) => n >= wholeFrom))?.id : undefined }
}

/** Looks up lengths alone: there may be much more than can be read in good time. */
const sizesOf = (sql: Sql, thread: string) =>
  sql.all<Size>(
    `select n, size as length,
     case when ${isWords} then octet_length(json) + ifnull(octet_length(detail), 0) else 0 end as words,
     case when kind = 'user_message' then ifnull(octet_length(metadata), 0) else 0 end as pictures,
     case when ${isWords} then 0 else octet_length(json) + ifnull(octet_length(metadata), 0) + ifnull(octet_length(detail), 0) end as tool
     from items where thread = ? order by n`,
    thread,
  )

/** Says where the conversation begins to be whole. */
function withGap(items: ItemRecord[], from: string): ItemRecord[] {
  const at = items.findIndex(({ id }) => id === from)
  const gap: ItemRecord = {
    id: `${from}.gap`,
    turn_id: (items[at - 1] ?? items[at])!.turn_id,
    kind: 'status',
    status: 'completed',
    summary:
      'This conversation has grown too large to be shown whole. Some pictures, messages or steps above are left out here; they are still kept.',
  }
  return items.toSpliced(at, 0, gap)
}
