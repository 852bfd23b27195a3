/** What a call's row shows of things that others bring. Until they do, nothing stands in their place. */
import { componentSlot, slot } from '#renderer/foundation/slots.ts'
import type { McpResultCard } from '#renderer/foundation/thread/types.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import type { WorkPaneAppFrame } from '#renderer/shell/stores/workPane.ts'
import type { VuzezCardRecord } from '#renderer/transcript/cardRecords/cards.ts'

export const ConnectorResultCard = componentSlot<{ card: McpResultCard }>()
/** `item` has the whole of a document that the card holds only the beginning of. */
export const VuzezCard = componentSlot<{ card: VuzezCardRecord; item?: EngineItem }>()

/** What the agent has remembered or forgotten by this call. */
export const FactOfCall = componentSlot<{ item: EngineItem }>()

// Tools that bring an app of their own -----------------------------------------------------------------------------------

export interface McpAppBinding {
  server: string
  resourceUri: string
  title: string
  /** Where the app wants to be shown: 'inline', 'aux_pane'. */
  entrypoints: readonly { type: string }[]
}

/** What an app is told of its call. */
export type McpAppCall = Pick<WorkPaneAppFrame, 'toolInput' | 'toolResult' | 'cancelled'>

/** A hook. */
export const useMcpAppBinding = slot((_toolName: string | null): McpAppBinding | null => null)
export const mcpAppCallOf = slot((_item: EngineItem): McpAppCall => ({}))
export const McpAppFrame = componentSlot<
  McpAppCall & { binding: McpAppBinding; displayMode: 'inline'; onPin?: (() => void) | undefined }
>()
