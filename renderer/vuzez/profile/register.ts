/*
 * Fills the side view slot with the profile, whose code is loaded through a dynamic import.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { SideViewSlot } from '#renderer/shell/slots.ts'

fill(
  SideViewSlot,
  lazyPart(async () => (await import('./ProfilePanel.tsx')).ProfilePanel),
)
