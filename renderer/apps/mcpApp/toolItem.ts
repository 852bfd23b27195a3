/** What an app is told of the call that it belongs to. */
import type { EngineItem } from '#core/engine/conversation.ts'
import { isRecord } from '#core/records/open.ts'
import { withoutApprovalLine } from '#renderer/foundation/thread/receiptsText.ts'
import {
  isCancelledToolItem,
  isErrorFlagged,
  isLive,
  itemToolInput,
  parseJsonText,
  type ToolInput,
} from '#renderer/foundation/thread/tools.ts'
import type { McpAppCall } from '#renderer/transcript/tools/slots.ts'

/**
 * Input noted in the metadata goes before whatever itemToolInput finds; with neither, the app gets
 * an empty object.
 */
export function mcpToolInput(item: EngineItem): ToolInput {
  const input = item.metadata?.tool_input
  return isRecord(input) ? input : (itemToolInput(item) ?? {})
}

export const mcpAppCallOf = (item: EngineItem): McpAppCall => ({
  toolInput: mcpToolInput(item),
  toolResult: mcpAppToolResult(item),
  cancelled: isCancelledToolItem(item),
})

/** The result as the protocol has it; null while there is none. */
export function mcpAppToolResult(item: EngineItem): object | null {
  // A call still running or cancelled has no result, whatever detail it holds by then.
  if (isLive(item) || isCancelledToolItem(item)) return null
  const isError = isErrorFlagged(item) || item.status === 'failed'
  const text = withoutApprovalLine(item.detail?.trim() ?? '')
  if (!text) return { content: [], isError }

  const told = parseJsonText(text)
  const asText = { content: [{ type: 'text', text }], isError }
  if (!isRecord(told)) return asText
  const { content, structuredContent } = told
  // JSON that has neither a content list nor structuredContent is plain data: {"sum":3} is given
  // both as text and as structuredContent.
  if (!Array.isArray(content) && structuredContent === undefined) return { ...asText, structuredContent: told }
  // It has the shape of a result already: its other fields stay, content that is no list becomes
  // an empty one, and an error noted on either side counts.
  return { ...told, content: Array.isArray(content) ? content : [], isError: isError || told.isError === true }
}
