/*
 * Fills the `ResearchBlocks` slot with a lazy part that fetches the component by dynamic import.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { ResearchBlocks } from '#renderer/transcript/slots.ts'

fill(
  ResearchBlocks,
  lazyPart(async () => (await import('./ResearchBlocks.tsx')).ResearchBlocks),
)
