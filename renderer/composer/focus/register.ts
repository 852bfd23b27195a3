/*
 * Fills the shared slot with this page's request for composer focus.
 */
import { fill, requestComposerFocus as slot } from '#renderer/foundation/slots.ts'
import { requestComposerFocus } from './focusReturn.ts'

fill(slot, requestComposerFocus)
