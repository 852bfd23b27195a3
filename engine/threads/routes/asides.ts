/*
 * Adds a message between people to a conversation without setting the agent to work. The message
 * is checked first; then one write finds or makes the turn it hangs on, saves the item, updates
 * the thread and adds the event. All of that runs inside `once`, so a repeated key doesn't add the
 * message again.
 */
import { asideLines } from '#core/engine/turns.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, type Route } from '#engine/http/route.ts'
import type { ThreadSummary, TurnRecord } from '#engine/records.ts'
import type { Writing } from '#engine/store/writer.ts'
import { messageItem } from '#engine/threads/begin.ts'
import { addEvents } from '#engine/threads/events.ts'
import { newId } from '#engine/threads/ids.ts'
import { saveItem } from '#engine/threads/items.ts'
import { keyOf, once } from '#engine/threads/operations.ts'
import { loadThread, saveThread } from '#engine/threads/threads.ts'
import { loadTurn, saveTurn } from '#engine/threads/turns.ts'
import { noThread, now, refuseWhenFull, type ThreadNeeds } from './needs.ts'
import { readMessage } from './turns.ts'

/** What people say to each other: it begins nothing, ends nothing, and stands with the latest turn. */
export const asideRoutes = ({ store, clock }: Pick<ThreadNeeds, 'store' | 'clock'>): Route[] =>
  answers(asideLines, {
    async 'POST /v1/threads/{id}/asides'({ params: { id }, body, headers }) {
      const message = readMessage(body)
      // `readMessage` gives either a message or a finished refusal, and only the refusal has a
      // status.
      if ('status' in message) return message
      const say = (sql: Writing) =>
        once(sql, 'aside', keyOf({ headers, body }), id, () => {
          const thread = loadThread(sql, id)
          if (!thread) return noThread()
          const at = now(clock)
          // A conversation without a turn gets an empty one. It is then saved as the latest, so
          // the next aside finds it instead of making another.
          const turn = loadTurn(sql, id, thread.latest_turn_id ?? '') ?? emptyTurn(sql, id, at)
          const item = messageItem(turn.id, { ...message, isAside: true }, at)
          saveItem(sql, id, item)
          // The first preview stays; the message fills it only where there was none.
          saveThread(sql, { ...thread, ...latest(turn), preview: thread.preview || item.summary, updated_at: at })
          addEvents(sql, id, [{ event: 'item.completed', turn_id: turn.id, item_id: item.id, payload: { item } }], at)
          // The turn was loaded before the item was saved, so the new id is added by hand.
          return ok<{ turn: TurnRecord }>({ turn: { ...turn, item_ids: [...turn.item_ids, item.id] } })
        })
      return store.write(say).catch(refuseWhenFull)
    },
  })

const latest = ({ id, status }: TurnRecord): Partial<ThreadSummary> => ({
  latest_turn_id: id,
  latest_turn_status: status,
})

/** Nobody has said anything to the agent yet. */
function emptyTurn(sql: Writing, thread: string, at: string): TurnRecord {
  // Begun and ended in the same moment, so that nothing takes it for a running turn.
  const times = { created_at: at, started_at: at, ended_at: at }
  const turn: TurnRecord = {
    ...{ id: newId('turn'), thread_id: thread, status: 'completed', item_ids: [], input_summary: '' },
    ...times,
  }
  saveTurn(sql, turn)
  return turn
}
