/*
 * Defers loading ShortcutSheet through a dynamic import, under the name 'shortcuts'.
 */
import { overlayPart } from '#renderer/shell/pieces/overlayPart.tsx'

export const LateShortcutSheet = overlayPart(
  'shortcuts',
  async () => (await import('./ShortcutSheet.tsx')).ShortcutSheet,
)
