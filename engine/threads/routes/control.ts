/*
 * Takes further words and stop requests for a running turn and leaves them in the store. Steering
 * checks the text, then asks `refuseMessage`, and only then opens the write that tests the turn,
 * queues the item and cancels approvals in its way. Stopping needs no more than a known turn and
 * `requestStop`. Both go through `once`, so a repeat with the same key neither speaks nor stops
 * twice.
 */
import { Author, controlLines } from '#core/engine/turns.ts'
import { read } from '#core/records/open.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route, text } from '#engine/http/route.ts'
import type { ItemRecord } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import { openAsks } from '#engine/threads/asks.ts'
import { messageItem } from '#engine/threads/begin.ts'
import { cancelAsks } from '#engine/threads/endings.ts'
import { addEvents } from '#engine/threads/events.ts'
import { writeSurely } from '#engine/threads/fullDisk.ts'
import { saveItem } from '#engine/threads/items.ts'
import { keyOf, once } from '#engine/threads/operations.ts'
import { requestStop } from '#engine/threads/stop.ts'
import { loadThread, runningIn, saveThread } from '#engine/threads/threads.ts'
import { loadTurn } from '#engine/threads/turns.ts'
import { isBound } from '#engine/threads/whereabouts.ts'
import { noTurn, now, onItsWay, refuseMessage, type ThreadNeeds, turnOver } from './needs.ts'
import { turnBody } from './turns.ts'

/** Words that come back to the person stand in one event twice. */
const longestSteer = 500_000

/** Words and a stop for a running turn. They are written down here; the Engine that runs the turn reads them. */
export function controlRoutes({ store, clock, hooks }: ThreadNeeds): Route[] {
  // Null also when another turn runs, so that words meant for an ended turn don't reach the one
  // after it.
  const findRunning = (sql: Sql, thread: string, turn: string) => {
    const running = runningIn(sql, thread)
    return running?.turn === turn ? running : null
  }
  return answers(controlLines, {
    async 'POST /v1/threads/{id}/turns/{turn}/steer'({ params: { id, turn }, body, headers }) {
      const prompt = text(body.prompt) ?? ''
      if (!prompt.trim()) return problem(400, 'empty_message', 'The message is empty.')
      // Exactly 500,000 characters still pass.
      if (prompt.length > longestSteer) return problem(413, 'message_too_long', 'The message is too long.')
      const author = read(Author, body.author)
      const key = keyOf({ headers, body })
      // This is awaited outside the write, and the turn may end meanwhile. That is why its state
      // is tested only afterwards, within the write.
      const refusal = await refuseMessage({ store, hooks }, { deed: 'steer', key, thread: id, prompt })
      if (refusal) return refusal
      return store.write((sql) =>
        once(sql, 'steer', key, id, () => {
          const thread = loadThread(sql, id)
          // A turn that doesn't exist is told apart from one that is over, which is refused
          // further down.
          if (!thread || !loadTurn(sql, id, turn)) return noTurn()
          const running = findRunning(sql, id, turn)
          if (isBound(sql, id)) return onItsWay()
          if (!running || running.stopping) return turnOver()
          const at = now(clock)
          const by = author && { author }
          // The end time is dropped, since a queued item isn't finished.
          const { ended_at: _, ...said } = messageItem(turn, { prompt, images: [], ...by }, at)
          // Queued until whoever thinks has taken it.
          const item: ItemRecord = { ...said, status: 'queued' }
          saveItem(sql, id, item)
          // Whoever says something instead of allowing a call wants to be heard first. An agent program hears nothing yet.
          const left = thread.executor ? [] : openAsks(sql, id).filter(({ kind }) => kind === 'approval')
          // The approvals cancelled below no longer need attention: with three asks pending, two
          // of them approvals, one remains.
          saveThread(sql, {
            ...thread,
            ...{ last_prompt_at: at, updated_at: at },
            pending_attention_count: Math.max(0, thread.pending_attention_count - left.length),
          })
          const started = { event: 'item.started', turn_id: turn, item_id: item.id, payload: { item } }
          addEvents(sql, id, [started, ...cancelAsks(sql, left, at)], at)
          // Loaded anew, so the answer shows the turn after these writes.
          const steered = loadTurn(sql, id, turn)
          return steered ? ok(turnBody(steered)) : noTurn()
        }),
      )
    },
    'POST /v1/threads/{id}/turns/{turn}/interrupt': ({ params: { id, turn }, body, headers }) =>
      writeSurely({ store, clock }, (sql) =>
        once(sql, 'interrupt', keyOf({ headers, body }), id, () => {
          const record = loadTurn(sql, id, turn)
          if (!record) return noTurn()
          // False means that there was nothing left to stop. `once` doesn't keep a refusal, so the
          // same key can be tried again.
          return requestStop(sql, id, turn, now(clock)) ? ok(turnBody(record)) : turnOver()
        }),
      ),
  })
}
