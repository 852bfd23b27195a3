/*
 * Importing this module fills SwitcherSlot with a part that loads ThreadSwitcher.tsx on demand.
 */
import { fill } from '#renderer/foundation/slots.ts'
import { overlayPart } from '#renderer/shell/pieces/overlayPart.tsx'
import { SwitcherSlot } from '#renderer/shell/slots.ts'

fill(
  SwitcherSlot,
  overlayPart('switcher', async () => (await import('./ThreadSwitcher.tsx')).ThreadSwitcher),
)
