/*
 * Fills the call slot with a launcher that is imported lazily, through a dynamic import.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { CallSlot } from '#renderer/shell/slots.ts'

fill(
  CallSlot,
  lazyPart(async () => (await import('./VoiceLauncher.tsx')).VoiceLauncher),
)
