/**
 * What the gallery shows of components that aren't there yet. Whoever builds one imports it where the slot stands now, and
 * takes the slot away. Until then its block is left out.
 */
import { componentSlot } from '#renderer/foundation/slots.ts'

export interface SessionSummary {
  id: string
  title: string
  state: 'running' | 'ready' | 'needs-you' | 'blocked' | 'resting' | 'asleep'
  detail: string | null
  cloud?: boolean
  started?: readonly SessionSummary[]
}

export interface Suggestion {
  id: string
  title: string
  reference: string
  /** Who suggested it. */
  source: string
  description: string
}

export const SuggestedTasks = componentSlot<{
  suggestions: readonly Suggestion[]
  started: readonly SessionSummary[]
  starting?: string | null
  defaultOpen?: boolean
  onStart?(id: string): void
}>()
export const SuggestedTaskCard = componentSlot<{ suggestion: Suggestion; status: 'starting' | 'collapsed' }>()
export const SessionSummaryRow = componentSlot<{ session: SessionSummary }>()
export const LinkedSessions = componentSlot<{ sessions: readonly SessionSummary[] }>()
