/*
 * Fills the shell's conversation slot with a main view that comes by dynamic import.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { ConversationSlot } from '#renderer/shell/slots.ts'

fill(
  ConversationSlot,
  lazyPart(async () => (await import('./ConversationMain.tsx')).ConversationMain),
)
