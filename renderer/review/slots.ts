/**
 * What the review shows of things that have folders of their own. Whoever has one puts it in, in their `register.ts`; until
 * then nothing is drawn in its place, and what leads there isn't offered.
 */
import { componentSlot, slot } from '#renderer/foundation/slots.ts'
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import type { ReviewFile } from './changes/types.ts'

/** The folders of the repository in which somebody works. Above everything else, while no conversation is open. */
export const WorktreeBar = componentSlot()
/** Something has happened to a pull request, maybe it was merged: whoever lists them reads them anew. */
export const reloadPullRequests = slot(async (_merged?: { root: string; number: number }): Promise<void> => {})

/** What others have said, below the code. */
export const PlacedComments = componentSlot<{ file: ReviewFile; docs: DiffDocument; onJump(line: number): void }>()

// Who wrote a line -------------------------------------------------------------------------------------------------------

/** Shows the answers. There is one in a page, in the panel. */
export const ProvenanceHost = componentSlot()
export const askLineOrigin = slot((_line: { path: string; line: number; text: string }): void => {})
export const askFileHistory = slot((_path: string): void => {})
/** Says it in a few words, beside the line on which the pointer rests. */
export const LineOriginCard = componentSlot<{ path: string; line: number; text: string }>()
