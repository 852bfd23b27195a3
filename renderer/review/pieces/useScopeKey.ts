/*
 * Reads the host's state, the active and the read conversation and the current conversation's
 * meta, and has workPaneScopeKey make one key of them on each render.
 */
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { workPaneScopeKey } from '#renderer/shell/stores/workPane.ts'

/** Whose panes a file opens in. */
export function useScopeKey(): string {
  const host = useHost(({ state }) => state)
  const activeId = useApp(({ activeId }) => activeId)
  const readThread = useApp(({ readThread }) => readThread)
  const row = useConversationPart(({ meta }) => meta)
  return workPaneScopeKey(host, { activeId, readThread }, row)
}
