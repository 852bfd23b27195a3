import { componentSlot } from '#renderer/foundation/slots.ts'

/** The projects of the person's account, below the folders of this computer. */
export const AccountProjects = componentSlot<{ filter: string }>()
