/** Answers what an app asks of the application: JSON-RPC 2.0, in the apps' part of the model context protocol. */
import { isRecord } from '#core/records/open.ts'
import { version } from '#core/version.ts'
import type { McpToolCallResult } from '#renderer/apps/connectors/calls.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { type McpAppPlacement, readMcpAppHostContext } from './hostContext.ts'

/**
 * Sent in the greeting whatever version the app names, since its parameters aren't read there.
 */
const PROTOCOL_VERSION = '2026-01-26'

export type Message = Readonly<Record<string, unknown>>

export interface BridgeContext {
  placement: McpAppPlacement
  post(message: Message): void
  onInitialized(): void
  /**
   * Straight from the app and unchecked: it can be missing, a string or NaN, so the receiver has
   * to test it.
   */
  onResize(height: unknown): void
  /** Of an address that may be opened. */
  onOpenLink(url: string): void
  onCallTool(name: string, given: Record<string, unknown>): Promise<McpToolCallResult>
}

const refusal = (code: number, message: string) => ({ error: { code, message } })

/** False for what is nothing to it. Whoever asks is always answered. */
export function McpAppHostBridge({ jsonrpc, id, method, params }: Message, context: BridgeContext): boolean {
  if (jsonrpc !== '2.0' || typeof method !== 'string') return false
  const { placement, post } = context
  // Missing parameters, or a list in their place, count as empty. The fields read below are then
  // undefined and not an error.
  const told = isRecord(params) ? params : {}
  if (method === 'ui/notifications/initialized') {
    context.onInitialized()
    return true
  }
  // In a panel this falls through: with an id it is refused as an unknown method, without one it
  // returns false.
  if (method === 'ui/notifications/size-changed' && placement === 'inline') {
    context.onResize(told.height)
    return true
  }
  // From here on everything gets an answer, which needs an id to carry. A message without one, or
  // with null, ends here.
  if (typeof id !== 'string' && typeof id !== 'number') return false

  const answer = (outcome: Message) => post({ id, ...outcome })
  switch (method) {
    case 'ui/initialize':
      answer({ result: greeting(placement) })
      break
    case 'ping':
      answer({ result: {} })
      break
    case 'ui/open-link':
      if (isSafeHttpsLink(told.url)) {
        context.onOpenLink(new URL(told.url).href)
        answer({ result: {} })
      } else answer(refusal(-32602, 'Only https links without credentials are allowed'))
      break
    case 'tools/call':
      // Answered later, while true is returned at once. No catch is needed, as callTool turns a
      // thrown error into a refusal.
      void callTool(told, context).then(answer)
      break
    default:
      answer(refusal(-32601, `Method not found: ${method}`))
  }
  return true
}

const greeting = (placement: McpAppPlacement) => ({
  protocolVersion: PROTOCOL_VERSION,
  hostInfo: { name: HOST_CAN.desktop ? 'ridavuz-desktop' : 'ridavuz-web', version },
  hostCapabilities: { serverTools: {}, openLinks: {} },
  hostContext: readMcpAppHostContext(placement),
})

/**
 * The default stands in only for undefined. Arguments of null stay null, fail isRecord and are
 * refused with -32602.
 */
async function callTool({ name, arguments: given = {} }: Message, { onCallTool }: BridgeContext): Promise<Message> {
  const tool = typeof name === 'string' ? name.trim() : ''
  if (!tool || !isRecord(given)) return refusal(-32602, 'Invalid tools/call parameters')
  try {
    const outcome = await onCallTool(tool, given)
    // A failure that the call itself reports keeps its own code; only a thrown one becomes -32603.
    return outcome.ok ? { result: outcome.result } : refusal(outcome.code, outcome.message)
  } catch (error) {
    return refusal(-32603, (error instanceof Error && error.message) || 'MCP tool call failed')
  }
}

const LONGEST_LINK = 2048

/**
 * As a type guard it lets the caller use the address as a string. Exactly 2048 characters still
 * pass, and a text that can't be parsed gives null, which fails the comparison with "https:".
 */
export function isSafeHttpsLink(url: unknown): url is string {
  if (typeof url !== 'string' || url.length > LONGEST_LINK) return false
  const parsed = URL.parse(url)
  return parsed?.protocol === 'https:' && parsed.hostname !== '' && !parsed.username && !parsed.password
}
