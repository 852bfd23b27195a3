/*
 * Holds the application menu, the one menu open over a window, and the tray icon, and lets a test
 * choose from them as a person would. The host fills them through `menus` and `tray`. A choice
 * finds its item by name and then either calls the item's `run` or carries out its role on the
 * window concerned. The `layer` serves popups and an opened application menu alike, and a choice
 * from either closes it.
 */
import type { MenuItem, Menus, MenuRole, ShellWindow, Tray, TrayIcon, Unsupported } from '#desktop/shell.ts'

type Item = Exclude<MenuItem, { kind: 'separator' }>

/** What stands at the application's place among the system's icons. */
export interface TrayLook {
  picture: string
  tooltip: string
  menu: MenuItem[]
}

/** The item of an id or label, at any depth. */
export function findItem(items: MenuItem[], name: string): Item | null {
  // Depth first, an item before what is inside it: if a submenu and one of its entries are both
  // called "View", the submenu is found.
  for (const item of items) {
    if (item.kind === 'separator') continue
    if (item.id === name || item.label === name) return item
    const inside = findItem(item.items ?? [], name)
    if (inside) return inside
  }
  return null
}

/** Clicks an item as a person can: not one that is hidden or disabled. */
function choose(items: MenuItem[], name: string, window: ShellWindow | null, role: (role: MenuRole) => void) {
  const item = findItem(items, name)
  if (!item) throw new Error(`The menu has no item "${name}".`)
  if (item.visible === false || item.enabled === false) throw new Error(`"${name}" can't be chosen now.`)
  // `run` goes before `role`; an item with both only runs. One with neither, such as a plain
  // submenu, does nothing.
  if (item.run) item.run(window)
  else if (item.role) role(item.role)
}

export interface MenusNeeds {
  focused(): ShellWindow | null
  quit(): void
  unsupported(what: 'tray'): Unsupported | null
}

export function createFakeMenus(needs: MenusNeeds) {
  let application: MenuItem[] = []
  let layer: { window: ShellWindow; items: MenuItem[] } | null = null
  let icon: (TrayLook & { click?(): void }) | null = null

  /** The roles that the shell itself carries out; those of editing are the page's. */
  function role(name: MenuRole, window: ShellWindow | null) {
    // Without a window, as from the tray, only 'quit' has an effect.
    const page = window?.page
    if (name === 'quit') return needs.quit()
    if (name === 'close') return window?.close()
    if (name === 'minimize') return void window?.minimize()
    if (name === 'reload' || name === 'force_reload') return void page?.reload()
    if (name === 'reset_zoom') return void page?.setZoom(1)
    // Steps multiply: from 1 to 1.2, then to 1.44.
    if (name === 'zoom_in') return void page?.setZoom(page.zoom * 1.2)
    if (name === 'zoom_out') return void page?.setZoom(page.zoom / 1.2)
  }

  const menus: Menus = {
    setApplication: (items) => {
      application = items
    },
    openApplication: (window) => {
      layer = { window, items: application }
    },
    popup: (window, items) => {
      layer = { window, items }
    },
  }
  const tray: Tray = {
    show(look): TrayIcon | Unsupported {
      const lacking = needs.unsupported('tray')
      if (lacking) return lacking
      // A copy, so that `update` leaves the host's object alone. It also serves as the mark by
      // which `remove` knows its own icon.
      const own = { ...look }
      icon = own
      return {
        update: (change) => void Object.assign(own, change),
        remove: () => {
          // A later `show` has replaced this icon; an old handle must not take the new one away.
          if (icon === own) icon = null
        },
      }
    },
  }

  return {
    menus,
    tray,
    application: () => application,
    layer: () => layer,
    icon: () => icon,
    chooseInApplication(name: string) {
      // The window under an open menu goes before the focused one.
      const window = layer?.window ?? needs.focused()
      layer = null
      choose(application, name, window, (chosen) => role(chosen, window))
    },
    chooseInPopup(name: string) {
      if (!layer) throw new Error('No menu is open.')
      const { window, items } = layer
      // Cleared before the choice, so that a menu which `run` opens in turn stays open.
      layer = null
      choose(items, name, window, (chosen) => role(chosen, window))
    },
    clickTray() {
      if (!icon) throw new Error('There is no tray icon.')
      icon.click?.()
    },
    chooseInTray(name: string) {
      if (!icon) throw new Error('There is no tray icon.')
      choose(icon.menu, name, null, (chosen) => role(chosen, null))
    },
  }
}
