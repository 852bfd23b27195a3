import type { Author } from '#core/engine/turns.ts'
import type { ItemRecord, TurnRecord } from '#engine/records.ts'
import type { Writing } from '#engine/store/writer.ts'
import { addEvents } from './events.ts'
import { newId } from './ids.ts'
import { saveItem } from './items.ts'
import { cut } from './cut.ts'
import { loadThread, saveThread, setRunning } from './threads.ts'
import { saveTurn } from './turns.ts'
import { isBound } from './whereabouts.ts'

export interface Message {
  prompt: string
  images: { mime: string; dataBase64: string }[]
  /** The agent that has written it, if it wasn't the person. */
  sender?: string
  /** Whose words they are, where several people take part. */
  author?: Author
  /** They are for the others, not for the agent. */
  isAside?: true
}

/** The person's words as an item; the pictures come back to the page in the form in which it shows them. */
export const messageItem = (turn: string, { prompt, images, ...from }: Message, at: string): ItemRecord => ({
  id: newId('item'),
  turn_id: turn,
  kind: 'user_message',
  status: 'completed',
  summary: firstLine(prompt),
  detail: prompt,
  ...((images.length || from.sender || from.author) && {
    metadata: {
      ...(from.sender && { agent_sender: from.sender }),
      ...(from.author && { author: from.author }),
      ...(from.isAside && { for_people: true }),
      ...(images.length && {
        runtime_image_content: images.map(({ mime, dataBase64 }) => ({
          image_url: { url: `data:${mime};base64,${dataBase64}` },
        })),
      }),
    },
  }),
  started_at: at,
  ended_at: at,
})

/** Writes down a new turn of `runner`, with everything that lists and readers show of it. */
export function beginTurn(
  sql: Writing,
  threadId: string,
  runner: string,
  given: Message | { makeRoom: string },
  at: string,
): TurnRecord | null {
  const thread = loadThread(sql, threadId)
  if (!thread || isBound(sql, threadId)) return null
  const id = newId('turn')
  const makesRoom = 'makeRoom' in given
  const item = makesRoom ? null : messageItem(id, given, at)
  const turn: TurnRecord = {
    id,
    thread_id: threadId,
    status: 'in_progress',
    item_ids: item ? [item.id] : [],
    input_summary: item?.summary ?? '',
    ...(!makesRoom && given.author && { author: given.author }),
    ...(thread.mode === 'plan' && { mode: 'plan' }),
    ...(makesRoom && { makes_room: given.makeRoom }),
    created_at: at,
    started_at: at,
  }
  saveTurn(sql, turn)
  if (item) saveItem(sql, threadId, item)
  saveThread(sql, {
    ...thread,
    // Whoever writes there goes on with it: it comes back from the archive.
    ...(item && { preview: thread.preview || item.summary, last_prompt_at: at, archived: false }),
    latest_turn_id: id,
    latest_turn_status: 'in_progress',
    updated_at: at,
  })
  setRunning(sql, threadId, { runner, turn: id, stopping: false })
  addEvents(
    sql,
    threadId,
    [
      { event: 'turn.started', turn_id: id, payload: { turn } },
      ...(item ? [{ event: 'item.completed', turn_id: id, item_id: item.id, payload: { item } }] : []),
    ],
    at,
  )
  return turn
}

/** The first line with words in it, for lists. */
export const firstLine = (text: string) => cut((text.trim().split('\n', 1)[0] ?? '').trim(), 200)
