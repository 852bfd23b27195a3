/** Stands in for parts of the shell that aren't built yet. */
import type { Inside } from './inside.ts'
import type { Clipboard, Display, Displays, Notifications, Power } from '#desktop/shell.ts'

/**
 * Takes a listener, drops it, and returns an off that has nothing to undo.
 */
const never = () => () => {}

/**
 * The one display is both the whole list and the nearest to everything, so callers always get the
 * same object.
 */
export function placeholders(inside: Inside) {
  const display: Display = {
    id: '0',
    bounds: { x: 0, y: 0, width: 1440, height: 900 },
    workArea: { x: 0, y: 0, width: 1440, height: 900 },
    scale: 1,
    primary: true,
  }
  const displays: Displays = { all: () => [display], nearest: () => display, onChange: never }
  const notifications: Notifications = {
    supported: false,
    // Callers get a complete notification even though none is supported, so they can listen and
    // close without asking first.
    show: () => ({ onClick: never, onClosed: never, onFailed: never, close() {} }),
    setBadge: () => inside.unsupported('number at its icon'),
  }
  // Both resolve at once, and what is written isn't kept.
  const clipboard: Clipboard = { writeText: async () => {}, readText: async () => '' }
  const power: Power = {
    onBattery: 'unsupported',
    onBatteryChange: never,
    preventSuspension: () => inside.unsupported('way to stay awake'),
  }
  return { displays, notifications, clipboard, power }
}
