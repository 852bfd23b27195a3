/*
 * Fills a slot of the transcript with a button whose module sits behind a dynamic import.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { LocalPreviewButton } from '#renderer/transcript/slots.ts'

fill(
  LocalPreviewButton,
  lazyPart(async () => (await import('./LocalPreviewButton.tsx')).LocalPreviewButton),
)
