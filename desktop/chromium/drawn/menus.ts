/*
 * Draws the application menu and menus at a point over a window's page, and runs what the person
 * chooses. The application's items are kept as given and completed again for each opening and each
 * shell key, so both ways lead to the same items. A chosen place or a matching key yields an item,
 * whose own `run` goes before its role.
 */
import type { EditCommand, Inside, ShellKey } from '#desktop/chromium/inside.ts'
import type { MenuItem, MenuRole, Menus, ShellWindow } from '#desktop/shell.ts'
import { fill, wordsFor } from '#desktop/words/words.ts'
import type { Layers } from './layer.ts'
import { completeMenu, findItem, type Item, itemAt, showItems } from './menuItems.ts'
import type { DrawnNeeds } from './needs.ts'

const edits: Partial<Record<MenuRole, EditCommand>> = {
  undo: 'undo',
  redo: 'redo',
  cut: 'cut',
  copy: 'copy',
  paste: 'paste',
  select_all: 'selectAll',
}

const zooms = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4]

/** The next step from where a page is, which may be between two. */
export function nextZoom(now: number, step: 1 | -1): number {
  // The margin of 0.005 keeps a page that is already on a step, give or take rounding, from
  // getting that same step again. From 1.05, a step of 1 gives 1.1 and -1 gives 1; from 4, a step
  // of 1 finds nothing further and stays at 4.
  const further = zooms.filter((zoom) => (zoom - now) * step > 0.005)
  return (step > 0 ? further[0] : further.at(-1)) ?? now
}

type Tell = (on: ShellWindow | null, message: string, detail: string) => Promise<unknown>

export function createMenus(inside: Inside, needs: DrawnNeeds, layers: Layers, tell: Tell) {
  const mac = needs.system === 'darwin'
  let application: MenuItem[] = []

  /** In the language that the page speaks, so that standard items fit the others. */
  async function wordsOf(window: ShellWindow | null) {
    // With no window, or a page that gives no look, the languages from `needs` decide alone.
    const look = window && (await layers.look(window.page))
    return wordsFor([...(look?.locale ? [look.locale] : []), ...needs.languages()]).words
  }

  async function about(window: ShellWindow | null) {
    const words = await wordsOf(window)
    await tell(window, needs.name, fill(words.version, { version: needs.version }))
  }

  function act(role: MenuRole, window: ShellWindow | null) {
    if (role === 'quit') return needs.quit()
    if (role === 'about') return void about(window)
    // Quitting and the version message work without a window; the roles below need an open one. A
    // role that matches no branch does nothing.
    if (!window || window.closed) return
    const { page } = window
    const edit = edits[role]
    const failed = (error: Error) => inside.log(`The menu item "${role}" failed: ${error.message}`)
    if (edit) inside.edit(page, edit).catch(failed)
    else if (role === 'close') window.close()
    else if (role === 'minimize') window.minimize().catch(failed)
    else if (role === 'reload' || role === 'force_reload') page.reload().catch(failed)
    else if (role === 'developer_tools') page.openDeveloperTools().catch(failed)
    else if (role === 'reset_zoom') page.setZoom(1).catch(failed)
    else if (role === 'zoom_in') page.setZoom(nextZoom(page.zoom, 1)).catch(failed)
    else if (role === 'zoom_out') page.setZoom(nextZoom(page.zoom, -1)).catch(failed)
    else if (role === 'full_screen') inside.extension(toggleFullScreen).catch(failed)
  }

  function run(item: Item | null, window: ShellWindow | null) {
    // Tested here because `findItem` also returns disabled items when a key asks for them.
    if (!item || item.enabled === false) return
    if (item.run) item.run(window)
    else if (item.role) act(item.role, window)
  }

  async function show(window: ShellWindow, items: MenuItem[], at: 'bar' | { x: number; y: number }) {
    if (window.closed || layers.waits(window)) return
    const words = await wordsOf(window)
    // The answered place counts in `whole`, not in what is drawn: `showItems` drops hidden items
    // but keeps the others' indexes. If item 0 is hidden, the first drawn item is "1", and
    // `itemAt` must look that up in this same array.
    const whole = completeMenu(items)
    const shown = showItems(whole, words, needs.name, mac)
    if (!shown.length) return
    const place = await layers.menu(window.page, { name: words.menu, items: shown, at })
    if (place !== null) run(itemAt(whole, place), window)
  }

  const menus: Menus = {
    setApplication(items) {
      application = items
    },
    openApplication(window) {
      void show(window, application, 'bar')
    },
    popup(window, items, at) {
      void show(window, items, at)
    },
  }

  /** Runs what the current menu has for a key that the page left. A hidden item's key works; a disabled one's doesn't. */
  function runShellKey(window: ShellWindow, key: ShellKey) {
    if (layers.waits(window)) return
    // Other keys match a role or an id, and the first match in menu order wins. Completing the
    // menu first lets a key reach items that only a standard menu brings in.
    if (key === 'menu') menus.openApplication(window)
    else
      run(
        findItem(completeMenu(application), (item) => item.role === key || item.id === key),
        window,
      )
  }

  return { menus, runShellKey }
}

/** Runs in the helper extension. The menu was chosen in the window that has the focus. */
const toggleFullScreen = `async () => {
  const { id, state } = await chrome.windows.getLastFocused()
  await chrome.windows.update(id, { state: state === 'fullscreen' ? 'normal' : 'fullscreen' })
}`
