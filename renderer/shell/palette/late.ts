/*
 * Loads the palette's component by a dynamic import, as an overlay part.
 */
import { overlayPart } from '#renderer/shell/pieces/overlayPart.tsx'

export const LatePalette = overlayPart('palette', async () => (await import('./CommandPalette.tsx')).CommandPalette)
