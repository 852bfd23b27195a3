/*
 * Puts the feedback dialog and the connection details behind dynamic imports, wrapped by lazyPart.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'

export const LateFeedback = lazyPart(async () => (await import('./FeedbackDialog.tsx')).FeedbackHost)
export const LateConnectionDetails = lazyPart(async () => (await import('./ConnectionDetails.tsx')).ConnectionDetails)
