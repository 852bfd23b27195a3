/** Telling the Engine how far the person has read. */
import type { Clock } from '#core/clock.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { z } from '#core/schema.ts'
import { askEngine, type EngineHost, getEngine, readAnswer } from '#renderer/foundation/engine/requests.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import type { ThreadSession, ThreadState } from '#renderer/foundation/thread/types.ts'
import { isRecord } from '#renderer/foundation/wire/fields.ts'

const path = (id: string) => `/v1/threads/${encodePathSegment(id)}`

const ThreadItems = z.looseObject({ items: z.array(z.unknown()).default([]) })
const ReadAnswer = z.looseObject({ unread: z.boolean().optional() })

const idOf = (item: unknown) => (isRecord(item) && typeof item.id === 'string' ? item.id : '')

/** Reads the whole conversation: only where nobody has done so already. */
async function readLastItem(host: EngineHost, id: string): Promise<string | null> {
  const thread = readAnswer(ThreadItems, await getEngine(host, path(id)))
  return idOf(thread?.items.findLast(idOf)) || null
}

const ofItems = new Set(['person', 'reply', 'reasoning', 'tool'])

const lastShown = ({ entries }: ThreadState) => entries.all.findLast(({ kind }) => ofItems.has(kind))?.id ?? null

const patienceMs = 60_000

/** The conversation as it is now; waits while it is being read. Null when that takes too long, or fails. */
function whenRead({ store }: ThreadSession, clock: Clock): Promise<ThreadState | null> {
  return new Promise((done) => {
    const end = (state: ThreadState | null) => {
      cancel()
      off()
      done(state)
    }
    const look = (state: ThreadState) => {
      if (state.connection.state === 'blocked') end(null)
      else if (state.hydrated && state.connection.state === 'live') end(state)
    }
    const cancel = clock.after(patienceMs, () => end(null))
    const off = store.subscribe(look)
    look(store.getState())
  })
}

/** Whether it was done. `session` is the conversation, where it is alive in this page. */
export async function markThreadRead(
  host: EngineHost,
  clock: Clock,
  id: string,
  session?: ThreadSession | null,
): Promise<boolean> {
  const post = (item: string) => askEngine(host, { method: 'POST', path: `${path(id)}/read`, body: { item_id: item } })

  const state = session ? await whenRead(session, clock) : null
  const shown = state && lastShown(state)
  if (shown) {
    const answer = await post(shown)
    const isStillUnread = readAnswer(ReadAnswer, answer)?.unread === true
    const hasGoneOn = session?.store.getState().engineSeq !== state.engineSeq
    // Some items are for no transcript. If nothing has happened since, the last one must be such an item.
    if (!isStillUnread || hasGoneOn) return answer !== null && isDone(answer)
  }
  const last = await readLastItem(host, id)
  const answer = last === null ? null : await post(last)
  return answer !== null && isDone(answer)
}
