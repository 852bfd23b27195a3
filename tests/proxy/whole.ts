import type { EngineClient } from '#engine/testing/client.ts'
import { createThreadStore } from '#renderer/foundation/thread/store.ts'
import { ThreadSnapshot } from '#core/engine/conversation.ts'
import { essence } from './person.ts'

/** What the Engine itself says of a conversation, and what a page shows that has just come. */
export async function whole(engine: Pick<EngineClient, 'snapshot'>, threadId: string) {
  const snapshot = ThreadSnapshot.parse(await engine.snapshot(threadId))
  const store = createThreadStore({ threadId })
  store.dispatch({ type: 'hydrate', snapshot, runs: [] })
  const messages = snapshot.items.filter(({ kind }) => kind === 'user_message')
  return {
    snapshot,
    /** The marks of all messages, in order. */
    said: messages.map(({ detail }) => detail?.split('\nsay ').at(-1)),
    shows: essence(store.getState()),
  }
}
