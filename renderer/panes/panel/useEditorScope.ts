import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { workPaneScopeKey } from '#renderer/shell/stores/workPane.ts'

/** Whose files the panel shows: tabs of the editor belong to it. */
export function useEditorScope(): string {
  const activeId = useApp(({ activeId }) => activeId)
  const readThread = useApp(({ readThread }) => readThread)
  const row = useConversationPart(({ meta }) => meta)
  return useHost(({ state }) => workPaneScopeKey(state, { activeId, readThread }, row))
}
