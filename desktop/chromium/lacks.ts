/** What an installed browser can't give: the host hears 'unsupported' and goes on. */
import type { Tray } from '#desktop/shell.ts'

export const createLacks = (unsupported: (what: string) => 'unsupported'): { tray: Tray } => ({
  tray: { show: () => unsupported('a tray icon') },
})
