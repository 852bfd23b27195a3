/*
 * Fills the overview's ports slot with `PortsSection`, whose module is imported inside a callback.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import * as overview from '#renderer/panes/overview/slots.ts'

fill(
  overview.PortsSection,
  lazyPart(async () => (await import('./PortsSection.tsx')).PortsSection),
)
