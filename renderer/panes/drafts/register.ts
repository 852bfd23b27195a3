/*
 * Answers the unsavedFiles slot, importing drafts.ts only when it is called.
 */
import { fill, unsavedFiles } from '#renderer/foundation/slots.ts'

fill(unsavedFiles, async (...place) => (await import('./drafts.ts')).unsavedFiles(...place))
