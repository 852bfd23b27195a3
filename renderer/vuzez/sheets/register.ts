/*
 * Fills the sheet slot with a VuzezSheet that is imported only on demand.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { VuzezSheetSlot } from '#renderer/shell/slots.ts'

fill(
  VuzezSheetSlot,
  lazyPart(async () => (await import('./VuzezSheet.tsx')).VuzezSheet),
)
