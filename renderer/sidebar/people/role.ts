import type { ConversationListing } from '#renderer/foundation/state/list/listings.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import type { MemberRole } from '#renderer/foundation/wire/platform.ts'

/** The person's own role in a shared conversation. The conversation itself knows of a change before its listing does. */
export function conversationRole({
  state,
  meta,
}: {
  state: ThreadState
  meta: ConversationListing
}): MemberRole | null {
  return state.people.get(state.me ?? '')?.role ?? meta.role
}
