/*
 * Pairs the name 'switcher' with a loader that imports ThreadSwitcher.tsx on demand.
 */
import { overlayPart } from '#renderer/shell/pieces/overlayPart.tsx'

export const LateSwitcher = overlayPart('switcher', async () => (await import('./ThreadSwitcher.tsx')).ThreadSwitcher)
