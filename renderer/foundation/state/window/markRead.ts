/** Telling the Engine how far the person has read. */
import type { Clock } from '#core/clock.ts'
import { isRecord, record } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { ask, type EngineHost, lookAs } from '#renderer/foundation/failure/ask.ts'
import type { ThreadSession, ThreadState } from '#renderer/foundation/thread/types.ts'

const ThreadItems = record(() => ({ items: z.array(z.unknown()).default([]) }))

const idOf = (item: unknown) => (isRecord(item) && typeof item.id === 'string' ? item.id : '')

/** Reads the whole conversation: only where nobody has done so already. */
async function readLastItem(host: EngineHost, id: string): Promise<string | null> {
  const thread = await lookAs(host, ThreadItems, 'GET /v1/threads/{id}', { params: { id } })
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
  const post = (item: string) => ask(host, 'POST /v1/threads/{id}/read', { params: { id }, body: { item_id: item } })

  const state = session ? await whenRead(session, clock) : null
  const shown = state && lastShown(state)
  if (shown) {
    const told = await post(shown)
    const isStillUnread = told.kind === 'done' && told.body?.unread === true
    const hasGoneOn = session?.store.getState().engineSeq !== state.engineSeq
    // Some items are for no transcript. If nothing has happened since, the last one must be such an item.
    if (!isStillUnread || hasGoneOn) return told.kind === 'done'
  }
  const last = await readLastItem(host, id)
  return last !== null && (await post(last)).kind === 'done'
}
