/**
 * What the review shows of things that have folders of their own. Whoever has one puts it in, in their `register.ts`; until
 * then nothing is drawn in its place, and what leads there isn't offered.
 */
import { componentSlot } from '#renderer/foundation/slots.ts'
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import type { ReviewFile } from './changes/types.ts'

/** What others have said, below the code. */
export const PlacedCommentsList = componentSlot<{ file: ReviewFile; docs: DiffDocument; onJump(line: number): void }>()
