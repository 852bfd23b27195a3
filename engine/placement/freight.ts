/** A conversation as it travels from one Engine to another: all that was said and done, and what the model remembers of it. */
import { read, record } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { ThreadSummary, TurnRecord } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Writing } from '#engine/store/writer.ts'
import { messageOf, turnIdsOf } from '#engine/threads/copy.ts'
import { addEvents, type NewEvent } from '#engine/threads/events.ts'
import { loadItem } from '#engine/threads/items.ts'
import { loadThread, runningIn, saveThread } from '#engine/threads/threads.ts'
import { loadTurn } from '#engine/threads/turns.ts'

/** What of each table goes along. */
const tables = {
  turns: ['id', 'status', 'json'],
  items: ['turn', 'id', 'kind', 'status', 'size', 'json', 'metadata', 'detail'],
  memory: ['turn', 'fresh', 'json'],
  artifacts: ['turn', 'id', 'content'],
} as const
type Table = keyof typeof tables
const names = Object.keys(tables) as Table[]

/** How it is set up. What it may do and where it works is for whoever takes it in. */
const settings = [
  ...['title', 'title_found', 'preview', 'model', 'model_provider', 'model_provider_id', 'reasoning_effort'],
  ...['thought_level', 'mode', 'created_at', 'last_prompt_at'],
] as const

const Row = z.array(z.union([z.string(), z.number(), z.null()]))
const Freight = record(() => ({
  settings: z.record(z.string(), z.union([z.string(), z.boolean()])),
  ...(Object.fromEntries(names.map((name) => [name, z.array(Row)])) as Record<Table, z.ZodArray<typeof Row>>),
  /** What the last turn was begun with, if it still waits for the person: it begins anew. */
  again: z
    .object({ prompt: z.string(), images: z.array(z.object({ mime: z.string(), dataBase64: z.string() })) })
    .nullable(),
}))
export type Freight = z.infer<typeof Freight>

export const readFreight = (text: string): Freight | null => {
  try {
    return read(Freight, JSON.parse(text))
  } catch {
    return null
  }
}

/** Without a turn that waits for the person: whatever it would do there hasn't been allowed there. */
export function packThread(sql: Sql, thread: ThreadSummary): Freight {
  const waiting = runningIn(sql, thread.id)?.turn ?? ''
  const rows = (name: Table) => {
    const own = name === 'turns' ? 'id' : 'turn'
    return sql
      .all<Record<string, string | number | null>>(
        `select ${tables[name].join(', ')} from ${name} where thread = ? and ${own} <> ? order by n`,
        ...[thread.id, waiting],
      )
      .map((row) => tables[name].map((column) => row[column] ?? null))
  }
  const message = waiting ? messageOf(sql, thread.id, waiting) : null
  const known = thread as unknown as Record<string, unknown>
  return {
    settings: Object.fromEntries(
      settings.flatMap((name) => {
        const value = known[name]
        return typeof value === 'string' || typeof value === 'boolean' ? [[name, value]] : []
      }),
    ),
    turns: rows('turns'),
    items: rows('items'),
    memory: rows('memory'),
    artifacts: rows('artifacts'),
    again: message && { prompt: message.prompt, images: message.images },
  }
}

export interface Arrival {
  id: string
  workspace: string
  branch: string | null
  at: string
  /** What it may do here, and whatever else isn't for the other side to say. */
  usual: Partial<ThreadSummary>
  /** Whoever follows it from the first event hears all of it. */
  isRetold: boolean
  /** Whose computer this is: what they have said needs no name here. */
  person?: string
}

/** In place of what there was of it. */
export function unpackThread(sql: Writing, freight: Freight, arrival: Arrival): ThreadSummary {
  const { id, workspace, branch, at, usual, isRetold, person } = arrival
  for (const name of names) {
    const columns = tables[name]
    sql.run(`delete from ${name} where thread = ?`, id)
    const places = columns.map(() => '?').join(', ')
    for (const row of freight[name]) {
      if (row.length !== columns.length) throw new Error(`A row of ${name} has another form.`)
      sql.run(`insert into ${name} (thread, ${columns.join(', ')}) values (?, ${places})`, id, ...row)
    }
  }
  for (const [name, column] of [
    ['items', 'metadata'],
    ['turns', 'json'],
  ]) {
    sql.run(
      `update ${name} set ${column} = json_remove(${column}, '$.author') where thread = ? and ${column} ->> '$.author.id' = ?`,
      ...[id, person ?? null],
    )
  }
  sql.run('delete from said where thread = ?', id)
  const allowed = Object.entries(freight.settings).filter(([name]) => (settings as readonly string[]).includes(name))
  const turns = turnIdsOf(sql, id)
  const last = loadTurn(sql, id, turns.at(-1) ?? '')
  const thread: ThreadSummary = {
    ...{ permission_posture: 'ask', auto_approve: false, origin: { kind: 'user' } },
    ...{ archived: false, pending_attention_count: 0, unread: false, dirty: false, created_at: at },
    ...usual,
    ...Object.fromEntries(allowed),
    ...(last && { latest_turn_id: last.id, latest_turn_status: last.status }),
    ...{ id, workspace, updated_at: at, environment: { id: 'local', provider_kind: 'local' } },
    ...(branch && { branch }),
  }
  saveThread(sql, thread)
  if (isRetold) sql.run('delete from events where thread = ?', id)
  const events = isRetold ? turns.flatMap((turn) => retold(sql, id, loadTurn(sql, id, turn)!)) : []
  addEvents(sql, id, [...events, { event: 'thread.updated', payload: { thread, changes: {} } }], at)
  return loadThread(sql, id)!
}

/** A turn as whoever was there has heard it, without how its texts grew. */
function retold(sql: Sql, thread: string, turn: TurnRecord): NewEvent[] {
  const { id: turn_id, item_ids } = turn
  const items = item_ids.flatMap((id) => loadItem(sql, id) ?? [])
  return [
    { event: 'turn.started', turn_id, payload: { turn: { ...turn, thread_id: thread, status: 'in_progress' } } },
    ...items.map((item) => ({ event: `item.${item.status}`, turn_id, item_id: item.id, payload: { item } })),
    { event: 'turn.completed', turn_id, payload: { turn } },
  ]
}
