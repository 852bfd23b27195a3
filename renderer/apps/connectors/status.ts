/** How a connector is doing, as one mark beside its name. */
import type { McpConnection, McpServer } from '#core/engine/connectors.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { connectorProblemText } from './problems.ts'

/** What is known of a server beyond the Engine's list. */
export interface ConnectorLive {
  connection: McpConnection | null
  /** When an error was last seen, in ms. */
  seenAt: number | null
  /** It is being connected. */
  checking: boolean
  /** What it needs was given, and counts once the Engine has begun anew. That it doesn't connect until then is no fault. */
  awaitsEngine?: boolean
}

export interface ConnectorStatusMark {
  state: 'running' | 'needs-you' | 'blocked' | 'ready' | 'resting'
  word: TextKey
  /** What the person should do. */
  what?: TextKey
  /** Why, as a sentence. */
  detail?: string
}

/** Null for one that is switched off. */
export function connectorStatus(server: McpServer, live?: ConnectorLive | null): ConnectorStatusMark | null {
  const connection = live?.connection
  const blocked = (error?: string | null): ConnectorStatusMark => ({
    ...{ state: 'blocked', word: 'state.blocked' },
    ...(error && { detail: connectorProblemText(error, server) }),
  })
  if (!server.enabled) return null
  if (live?.awaitsEngine && !server.connected) return { state: 'resting', word: 'state.resting' }
  if (live?.checking) return { state: 'running', word: 'state.running' }
  if (server.auth_required || connection?.auth_required) {
    return { state: 'needs-you', word: 'state.needs_you', what: 'connectors.sign_in' }
  }
  if (connection?.error) return blocked(connection.error)
  if (server.connected || connection?.connected) return { state: 'ready', word: 'state.ready_to_use' }
  if (server.last_error || server.has_connection_backoff) return blocked(server.last_error)
  return { state: 'resting', word: 'state.resting' }
}
