/** The keys of an open menu. Each menu hears only those pressed in itself, not in its submenus. */
import { activeElementDeep, isRtlElement } from '#renderer/kit/core/page/dom.ts'
import { type Step, stepIndex } from '#renderer/kit/collection/navigation.ts'
import { createTypeahead, isTypeaheadKey } from '#renderer/kit/overlay/typeahead.ts'
import { clickFromKeyboard } from '#renderer/kit/popup/buttonLike.ts'
import type { MenuApi, MenuEntry } from './types.ts'

/**
 * Keys that move within the menu. Left and right are missing, as they go between menus.
 */
const steps: Record<string, Step> = {
  ArrowDown: 1,
  ArrowUp: -1,
  Home: 'first',
  PageUp: 'first',
  End: 'last',
  PageDown: 'last',
}
/**
 * Swaps the two for right-to-left menus, so the rest of the code can take ArrowRight as "into the
 * submenu".
 */
const mirrored: Record<string, string> = { ArrowLeft: 'ArrowRight', ArrowRight: 'ArrowLeft' }

export function createMenuKeys(menu: MenuApi) {
  const typeahead = createTypeahead()
  const { internal } = menu

  /** The one with the focus, else the highlighted one. */
  function currentIndex(entries: readonly MenuEntry[]): number {
    // Looks through shadow roots too, and in the document that the popup is in.
    const focused = activeElementDeep(menu.popupElement()?.ownerDocument ?? document)
    const at = entries.findIndex(({ el }) => el === focused)
    return at >= 0 ? at : entries.findIndex(({ key }) => key === internal.store.get().highlighted)
  }

  const goTo = (entry: MenuEntry | undefined) => entry && internal.highlight(entry.key, { scroll: true })

  function move(step: Step, entries: readonly MenuEntry[], current: number) {
    if (!entries.length) return
    // With nothing current, ArrowUp starts at the end: of four entries it takes the last.
    const from = current < 0 && step === -1 ? 'last' : step
    goTo(entries[stepIndex(current, from, entries.length, menu.options().loop !== false)])
  }

  // True if a label matched. The caller then keeps the key from doing anything else.
  function find(key: string, entries: readonly MenuEntry[], current: number): boolean {
    const labels = entries.map((entry) => entry.label())
    const found = entries[typeahead(key, labels, current)]
    goTo(found)
    return !!found
  }

  function activate(event: KeyboardEvent, entry: MenuEntry | undefined) {
    // A key that is still held has opened this menu, or chosen in it already.
    if (entry && !entry.disabled() && !event.repeat) {
      if (entry.openSubmenu) entry.openSubmenu('first', 'trigger-press', event)
      else if (entry.el.matches('a[href]')) clickFromKeyboard(event, entry.el)
      else entry.activate(event)
    }
    // Also for a disabled entry or a held key, so the browser doesn't act on the key itself.
    event.preventDefault()
  }

  function backToParent(event: Event) {
    event.preventDefault()
    // Only a submenu that did close gives the focus to its trigger item, so `hide` is told to
    // leave the focus alone.
    if (menu.hide({ reason: 'escape-key', event, focus: false })) menu.focusTriggerItem()
  }

  // The order of the cases matters: a submenu takes Escape before the general case, and a space is
  // tried as part of a search before it activates.
  function onKeyDown(event: KeyboardEvent) {
    const entries = internal.entries()
    const current = currentIndex(entries)
    const entry = entries[current]
    const key = (isRtlElement(menu.popupElement()) && mirrored[event.key]) || event.key
    const step = steps[key]

    if (step !== undefined) {
      event.preventDefault()
      move(step, entries, current)
    } else if (key === 'ArrowRight') {
      // Without a submenu to open, the key keeps its default.
      if (!entry?.openSubmenu || entry.disabled()) return
      event.preventDefault()
      entry.openSubmenu('first', 'trigger-press', event)
    } else if (menu.parentMenu && (key === 'ArrowLeft' || key === 'Escape')) {
      backToParent(event)
    } else if (key === 'Escape') {
      event.preventDefault()
      menu.hide({ reason: 'escape-key', event, focus: true })
    } else if (key === 'Tab') {
      internal.popup.keydown(event)
    } else if (key === ' ' && typeahead.active() && find(key, entries, current)) {
      event.preventDefault()
    } else if (key === 'Enter' || key === ' ') {
      // A space also gets here when it continues no match, and then activates the entry as Enter
      // does.
      typeahead.reset()
      activate(event, entry)
    } else if (isTypeaheadKey(event) && find(key, entries, current)) {
      event.preventDefault()
    }
  }

  return { onKeyDown, backToParent }
}
