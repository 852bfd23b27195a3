/*
 * Runs for its effect on import: it registers parts for the shell's slots, with the import()
 * inside a function so that registering alone doesn't load them.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { ConnectionDetails, FeedbackSlot } from '#renderer/shell/slots.ts'

fill(
  FeedbackSlot,
  lazyPart(async () => (await import('./FeedbackDialog.tsx')).FeedbackDialog),
)
// The first name is the slot, the second the component of the same name.
fill(
  ConnectionDetails,
  lazyPart(async () => (await import('./ConnectionDetails.tsx')).ConnectionDetails),
)
