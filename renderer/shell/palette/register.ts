/*
 * Puts the palette into `PaletteSlot` on import; its component loads through a dynamic import.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { overlayPart } from '#renderer/shell/pieces/overlayPart.tsx'
import { PaletteSlot } from '#renderer/shell/slots.ts'

fill(
  PaletteSlot,
  overlayPart('palette', async () => (await import('./CommandPalette.tsx')).CommandPalette),
)
