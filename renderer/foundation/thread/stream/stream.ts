/** What keeps a conversation on the page in step with where it is held: its Engine, or the platform. */
import type { ThreadStream } from '#renderer/foundation/thread/types.ts'
import type { ComputerReads } from './busyRead.ts'
import { type ConnectionNeeds, createConnection } from './connection.ts'
import { followConversation } from './conversation.ts'
import { followEngineThread } from './engineThread.ts'
import { isOffline, subscribeOnline } from './online.ts'

export type { ComputerReads }
export type ThreadStreamOptions = Omit<ConnectionNeeds, 'network'>

/**
 * The connection makes the line and hands it to the source, which reports back through it.
 */
export const createEngineThreadStream = (threadId: string, options: ThreadStreamOptions): ThreadStream =>
  createConnection(options, (line) => followEngineThread(threadId, options, line))

export function createConversationStream(
  conversationId: string,
  options: ConnectionNeeds & { reads?: ComputerReads },
): ThreadStream {
  // Without `reads` from the caller this stream gets a map of its own, shared with no other.
  const { reads = new Map(), network = { isOffline, subscribeOnline } } = options
  // `network` and `reads` come after the spread, so that an explicit undefined in the options
  // can't undo the defaults.
  return createConnection({ ...options, network }, (line) =>
    followConversation(conversationId, { ...options, reads }, line),
  )
}
