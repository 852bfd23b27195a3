/** What the overview shows of panes that are still to come. */
import { componentSlot } from '#renderer/foundation/slots.ts'

/** The programs that listen on a port, each with a way to its page. */
export const PortsSection = componentSlot<{ onOpen(url: string): void }>()
