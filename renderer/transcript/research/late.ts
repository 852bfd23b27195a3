import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'

/** Few conversations have any. */
export const LateResearchBlocks = lazyPart(async () => (await import('./ResearchBlocks.tsx')).ResearchBlocks)
