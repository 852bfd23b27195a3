import type { NewThread } from '#core/engine/copies.ts'
import type { MessageImage } from '#core/records/images.ts'
import { copyPictures } from '#engine/artifacts/artifacts.ts'
import type { Answer } from '#engine/http/route.ts'
import type { ItemRecord, ThreadSummary, TurnRecord } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Message } from './begin.ts'
import { withPosture } from './helpers.ts'
import { newId } from './ids.ts'
import { loadItem, saveItem } from './items.ts'
import { saveThread } from './threads.ts'
import { loadTurn, saveTurn } from './turns.ts'

/** Oldest first. */
export const turnIdsOf = (sql: Sql, thread: string): string[] =>
  sql.all<{ id: string }>('select id from turns where thread = ? order by n', thread).map((row) => row.id)

const isOpen = ({ status }: TurnRecord | ItemRecord) => status === 'queued' || status === 'in_progress'

/**
 * A new conversation that is set up like `source` and has copies of these turns. What was allowed for the old one alone
 * is asked again. Nobody works on the copy: what is under way in the source ends there as far as it has come.
 */
export function copyThread(sql: Sql, source: ThreadSummary, id: string, turnIds: string[], at: string): ThreadSummary {
  const last = turnIds.map((turnId) => copyTurn(sql, source.id, turnId, id, at)).at(-1)
  const thread: ThreadSummary = {
    ...withPosture(sql, source),
    // It works for nobody but the person.
    ...(source.helps && { helps: undefined, system_prompt: undefined }),
    id,
    parent_thread_id: source.id,
    // Without any turn it is named after the message that is yet to come.
    preview: last && source.preview,
    ...(source.title_found && { title: last && source.title, title_found: 'before' }),
    last_prompt_at: last?.created_at,
    latest_turn_id: last?.id,
    latest_turn_status: last?.status,
    last_read_item_id: undefined,
    origin: { kind: 'user' },
    archived: false,
    unread: false,
    pending_attention_count: 0,
    created_at: at,
    updated_at: at,
  }
  saveThread(sql, thread)
  return thread
}

function copyTurn(sql: Sql, from: string, turnId: string, to: string, at: string): TurnRecord | undefined {
  const old = loadTurn(sql, from, turnId)
  if (!old) return undefined
  const ending = { status: 'interrupted', ended_at: at } as const
  const turn: TurnRecord = { ...old, id: newId('turn'), thread_id: to, copy_of: old.id, ...(isOpen(old) && ending) }
  saveTurn(sql, turn)
  for (const itemId of old.item_ids) {
    const item = loadItem(sql, itemId)
    // Those come back to the person where they were said.
    const isUnheard = item?.kind === 'user_message' && item.status !== 'completed'
    if (!item || isUnheard) continue
    const id = newId('item')
    const artifacts = item.artifacts?.map((one) => ({ ...one, item_id: id }))
    const copy = { ...item, id, turn_id: turn.id, ...(artifacts && { artifacts }) }
    saveItem(sql, to, { ...copy, ...(isOpen(item) && ending) })
  }
  copyPictures(sql, turnId, { threadId: to, turnId: turn.id })
  sql.run(
    `insert into memory (thread, turn, fresh, json)
     select ?, ?, fresh, json from memory where thread = ? and turn = ? order by n`,
    ...[to, turn.id, from, turnId],
  )
  return turn
}

/** What a turn was begun with. */
export function messageOf(sql: Sql, thread: string, turnId: string): Message | null {
  const item = loadItem(sql, loadTurn(sql, thread, turnId)?.item_ids[0] ?? '')
  if (item?.kind !== 'user_message') return null
  const pictures = (item.metadata?.runtime_image_content ?? []) as { image_url: { url: string } }[]
  const images = pictures.map(({ image_url }) => {
    const [mime = '', dataBase64 = ''] = image_url.url.slice('data:'.length).split(';base64,')
    return { mime, dataBase64 }
  })
  const sender = item.metadata?.agent_sender
  return { prompt: item.detail ?? '', images, ...(typeof sender === 'string' && { sender }) }
}

/**
 * What the pages put back into the composer. The pictures come with each answer anew: kept with the first one for whoever
 * asks again, they would lie in the store twice.
 */
export function withPictures(sql: Sql, made: Answer<NewThread>, thread: string, turnId: string): Answer<NewThread> {
  const images = made.status === 200 ? messageOf(sql, thread, turnId)?.images : null
  return images?.length ? { ...made, body: { ...made.body, original_user_images: images as MessageImage[] } } : made
}
