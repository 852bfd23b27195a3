/**
 * What the review shows of things that have folders of their own. Whoever has one puts it in, in their `register.ts`; until
 * then nothing is drawn in its place, and what leads there isn't offered.
 */
import { componentSlot } from '#renderer/foundation/slots.ts'
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import type { ReviewFile } from './changes/types.ts'

/** The folders of the repository in which somebody works. Above everything else, while no conversation is open. */
export const WorktreeBar = componentSlot()

/** What others have said, below the code. */
export const PlacedComments = componentSlot<{ file: ReviewFile; docs: DiffDocument; onJump(line: number): void }>()
