import { componentSlot } from '#renderer/foundation/slots.ts'
import type { AgentView } from '#renderer/foundation/thread/types.ts'

/** In whose name an agent works. */
export const CrewAssignment = componentSlot<{ agent: AgentView }>()
