import { hasWorkPane } from '#renderer/content/slots.ts'
import { isPaneAvailable, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'

/** A shared conversation works on another computer: a command run here would do nothing for it. */
export function useCanOpenTerminalHere(): boolean {
  const hasTerminal = useHost(({ api, state }) => Boolean(api.terminal && state.workspace))
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null)
  // In a layout without that pane the command would wait, and run at some later time.
  const isInLayout = isPaneAvailable('terminal', useInterfaceLayout())
  return hasTerminal && hasWorkPane('terminal') && isInLayout && !isShared
}
