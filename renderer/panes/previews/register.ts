/*
 * Fills the slot for zoomable images with `ImagePreview`, its module imported inside a callback.
 */
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { ZoomableImage } from '#renderer/shell/pieces/slots.tsx'

fill(
  ZoomableImage,
  lazyPart(async () => (await import('./ImagePreview.tsx')).ImagePreview),
)
