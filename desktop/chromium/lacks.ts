/** What an installed browser can't give: the host hears 'unsupported' and goes on. */
import type { GlobalShortcuts, Tray } from '#desktop/shell.ts'

export function createLacks(unsupported: (what: string) => 'unsupported') {
  const tray: Tray = { show: () => unsupported('a tray icon') }
  const shortcuts: GlobalShortcuts = {
    register: () => unsupported('system-wide shortcuts'),
    unregister() {},
    unregisterAll() {},
  }
  return { tray, shortcuts }
}
