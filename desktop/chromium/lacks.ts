/** What an installed browser can't give: the host hears 'unsupported' and goes on. */
import type { GlobalShortcuts, Tray, WebViews } from '#desktop/shell.ts'

export function createLacks(unsupported: (what: string) => 'unsupported') {
  const tray: Tray = { show: () => unsupported('a tray icon') }
  const shortcuts: GlobalShortcuts = {
    register: () => unsupported('system-wide shortcuts'),
    unregister() {},
    unregisterAll() {},
  }
  const views: WebViews = {
    open: async () => unsupported('embedded web pages'),
    clear: async () => unsupported('embedded web pages'),
  }
  return { tray, shortcuts, views }
}
