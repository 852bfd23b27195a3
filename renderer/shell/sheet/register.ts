/*
 * Fills ShortcutSheetSlot as a side effect of being imported; ShortcutSheet itself sits behind a
 * dynamic import.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { overlayPart } from '#renderer/shell/pieces/overlayPart.tsx'
import { ShortcutSheetSlot } from '#renderer/shell/slots.ts'

fill(
  ShortcutSheetSlot,
  overlayPart('shortcuts', async () => (await import('./ShortcutSheet.tsx')).ShortcutSheet),
)
