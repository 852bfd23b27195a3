import { componentSlot } from '#renderer/foundation/slots.ts'

/** The missions of the folder, below what runs in the background. */
export const FleetRuns = componentSlot()
