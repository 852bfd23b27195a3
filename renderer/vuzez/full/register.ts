/*
 * Fills the shell's slot for the full view with a part whose module comes through a dynamic
 * import.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { FullViewSlot } from '#renderer/shell/slots.ts'

fill(
  FullViewSlot,
  lazyPart(async () => (await import('./FullView.tsx')).FullView),
)
