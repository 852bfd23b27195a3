/** What the dialog shows of features above it. */
import type { EngineProvider } from '#core/engine/providers.ts'
import { componentSlot } from '#renderer/foundation/slots.ts'

/** Which of the provider's models a fleet of agents may work with. */
export const FleetPoolPanel = componentSlot<{ provider: EngineProvider; open: boolean }>()
