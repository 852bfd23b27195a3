import type { ShownItem } from '#core/drawn/messages.ts'
import { acceleratorKeys } from '#core/keys/accelerators.ts'
import { formatKeyBinding, keyBindingKeyNames } from '#core/keys/chords.ts'
import type { MenuItem, MenuRole } from '#desktop/shell.ts'
import { fill, type Word, type Words } from '#desktop/words/words.ts'

export type Item = Exclude<MenuItem, { kind: 'separator' }>

/** What the standard menus hold. */
const standardMenus: Partial<Record<MenuRole, (MenuRole | null)[]>> = {
  edit_menu: ['undo', 'redo', null, 'cut', 'copy', 'paste', null, 'select_all'],
  window_menu: ['minimize', 'full_screen', 'close'],
}

/** Keys that the browser itself gives to standard items. The others have theirs from whoever writes the menu. */
const standardKeys: Partial<Record<MenuRole, string>> = {
  undo: 'CmdOrCtrl+Z',
  redo: 'CmdOrCtrl+Shift+Z',
  cut: 'CmdOrCtrl+X',
  copy: 'CmdOrCtrl+C',
  paste: 'CmdOrCtrl+V',
  select_all: 'CmdOrCtrl+A',
  quit: 'CmdOrCtrl+Q',
}

/** What belongs to the menu bar of macOS, which is the browser's own and not in our hands. */
const ofTheSystem: MenuRole[] = ['services', 'hide', 'hide_others', 'show_all']

/** The menu as it works: standard menus filled in, what this shell can't do left out. */
export function completeMenu(items: MenuItem[]): MenuItem[] {
  return items
    .filter((item) => item.kind === 'separator' || !item.role || !ofTheSystem.includes(item.role))
    .map((item) => {
      if (item.kind === 'separator') return item
      const inner = item.items ?? standardMenus[item.role!]?.map((role) => (role ? { role } : separator))
      return inner ? { ...item, items: completeMenu(inner) } : item
    })
}

const separator: MenuItem = { kind: 'separator' }

/** The item at a place such as "2.0.4". */
export function itemAt(items: MenuItem[], place: string): Item | null {
  let found: MenuItem | undefined
  for (const step of place.split('.')) {
    found = items[Number(step)]
    if (!found || found.kind === 'separator') return null
    items = found.items ?? []
  }
  return found ? (found as Item) : null
}

export function findItem(items: MenuItem[], wanted: (item: Item) => boolean): Item | null {
  for (const item of items) {
    if (item.kind === 'separator') continue
    if (wanted(item)) return item
    const inside = findItem(item.items ?? [], wanted)
    if (inside) return inside
  }
  return null
}

/** The menu as it is drawn: hidden items left out, and lines only between groups that have items. */
export function showItems(items: MenuItem[], words: Words, name: string, mac: boolean, inside = ''): ShownItem[] {
  const shown: ShownItem[] = []
  for (const [index, item] of items.entries()) {
    if (item.kind === 'separator') {
      if (shown.at(-1)?.at) shown.push(line)
      continue
    }
    if (item.visible === false) continue
    const at = inside + index
    const keys = item.accelerator ?? standardKeys[item.role!]
    const binding = keys ? acceleratorKeys(keys) : null
    shown.push({
      at,
      label: item.label ?? fill(words[item.role as Word] ?? '', { name }),
      keys: binding ? formatKeyBinding(binding, mac) : '',
      keyNames: binding ? keyBindingKeyNames(binding, mac) : '',
      enabled: item.enabled !== false,
      checked: item.checked ?? null,
      items: item.items ? showItems(item.items, words, name, mac, `${at}.`) : null,
    })
  }
  if (shown.at(-1)?.at === null) shown.pop()
  return shown
}

const line: ShownItem = { at: null, label: '', keys: '', keyNames: '', enabled: false, checked: null, items: null }
