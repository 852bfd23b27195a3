/*
 * Shows a pinned app with the current state of the call it came from. The row is looked up by its
 * id in the conversation; if it is missing or isn't a tool's, the values kept at pinning stand in.
 */
import { type ReactNode, useMemo } from 'react'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import type { WorkPaneAppFrame } from '#renderer/shell/stores/workPane.ts'
import { McpAppFrame } from './McpAppFrame.tsx'
import { mcpAppCallOf } from './toolItem.ts'

/** An app beside the conversation. It hears of its call also while that one's row isn't drawn. */
export function PinnedMcpApp({ frame, onClose }: { frame: WorkPaneAppFrame; onClose(): void }): ReactNode {
  const { binding, toolInput, toolResult, cancelled, sourceRowId } = frame
  const entry = useConversationPart(({ state }) => state.entries.get(sourceRowId)) ?? null
  const item = entry?.kind === 'tool' ? entry.item : null
  // Memoised, so unrelated renders hand down the same toolInput and toolResult, and the session's
  // effect doesn't run again.
  const call = useMemo(
    () => (item ? mcpAppCallOf(item) : { toolInput, toolResult, cancelled }),
    [item, toolInput, toolResult, cancelled],
  )
  return <McpAppFrame binding={binding} {...call} displayMode="panel" onClose={onClose} />
}
