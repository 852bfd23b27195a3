/** Which conversations the window offers to open wherever its list doesn't show. */
import { useMemo } from 'react'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { pendingDeletes, usePendingDeletes } from './pendingDeletes.ts'

/** Neither the Vuzez's own nor one that is being deleted: what is written there would go with it. */
export const offeredConversations = (
  { conversations, homeId }: Pick<AppState, 'conversations' | 'homeId'>,
  deleted = pendingDeletes.getState(),
): RosterRow[] => conversations.filter(({ id }) => id !== homeId && !deleted.has(id))

export function useOfferedConversations(): readonly RosterRow[] {
  const conversations = useApp(({ conversations }) => conversations)
  const homeId = useApp(({ homeId }) => homeId)
  const deleted = usePendingDeletes()
  return useMemo(() => offeredConversations({ conversations, homeId }, deleted), [conversations, homeId, deleted])
}
