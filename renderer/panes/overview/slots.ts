import type { HostApi } from '#core/bridge/hostApi.ts'
import { componentSlot } from '#renderer/foundation/slots.ts'

/** The missions of the folder, below what runs in the background. */
export const FleetRuns = componentSlot()

/** What rules, skills and connectors take of a conversation before anybody has said a word. */
export const StandingContext = componentSlot<{ api: HostApi; threadId: string | null }>()
