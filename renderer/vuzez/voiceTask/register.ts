/*
 * Fills the composer's card slot with the task card, imported lazily through a dynamic import.
 */
import { VoiceTaskCard } from '#renderer/composer/view/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'

fill(
  VoiceTaskCard,
  lazyPart(async () => (await import('./VoiceTaskCard.tsx')).VoiceTaskCard),
)
