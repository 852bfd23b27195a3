/** The keys of items that are given as data: they work whether the menu is open or not. */
import { isThenable } from '#renderer/kit/core/state/action.ts'
import type { Cleanup, PrimitiveStore } from '#renderer/kit/core/types.ts'
import { registerShortcut } from '#renderer/kit/overlay/shortcuts.ts'
import { trackPendingAction } from './menuActions.ts'
import type { MenuItemData, MenuState } from './types.ts'

/**
 * Goes through the list in order and down into groups and submenus. A disabled submenu is left out
 * with all it holds; a disabled item is skipped alone.
 */
export function forEachItemShortcut(
  items: readonly MenuItemData[],
  visit: (value: string, shortcut: string) => void,
): void {
  for (const item of items) {
    if (typeof item === 'string') continue
    if (item.type === undefined || item.type === 'item') {
      if (item.shortcut && !item.disabled) visit(item.value, item.shortcut)
    } else if (item.type === 'group' || (item.type === 'submenu' && !item.disabled)) {
      forEachItemShortcut(item.items, visit)
    }
  }
}

export function bindItemShortcuts(
  store: PrimitiveStore<MenuState>,
  layer: HTMLElement,
  run: (value: string) => unknown,
): Cleanup {
  let seen: MenuState['shortcutItems']
  let registered: Cleanup[] = []

  function press(value: string) {
    // The prefix keeps a run started by a key apart from the item's own: 'save' is tracked as
    // 'shortcut:save'.
    const key = `shortcut:${value}`
    const { pending, error } = store.get()
    // A second press while the first still runs is dropped.
    if (pending.includes(key)) return
    if (error?.key === key) store.set({ error: null })
    const result = run(value)
    if (isThenable(result)) trackPendingAction(store, key, result)
  }

  const unregister = () => {
    for (const each of registered) each()
    registered = []
  }
  const update = () => {
    const { shortcutItems } = store.get()
    // The list is compared by identity: other changes in the store end here, while a new array
    // registers all its keys afresh.
    if (shortcutItems === seen) return
    seen = shortcutItems
    unregister()
    forEachItemShortcut(shortcutItems ?? [], (value, shortcut) =>
      registered.push(registerShortcut(shortcut, () => press(value), { layer })),
    )
  }
  update()
  const stop = store.subscribe(update)
  // Unsubscribes first, so that no later change can register keys again.
  return () => {
    stop()
    unregister()
  }
}
