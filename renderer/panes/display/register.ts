/*
 * Fills the WhoseBrowser slot with a part whose module comes by dynamic import.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { WhoseBrowser } from '#renderer/panes/browser/slots.ts'

fill(
  WhoseBrowser,
  lazyPart(async () => (await import('./WhoseScreen.tsx')).WhoseScreen),
)
