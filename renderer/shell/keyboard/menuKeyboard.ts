/** Context menus by keyboard: the key that opens one, the letters and chords of its items, and what was selected for it. */
import { keyEventMatches } from '#core/keys/press.ts'
import type { Off } from '#core/signal.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { isComposing, isRtlElement } from '#renderer/kit/core/page/dom.ts'
import { isEditableTarget, REVIEW_EDITOR } from './editable.ts'
import { hasCommandModifier, pressedLetter } from './keyTests.ts'

const MENU = '[role="menu"]'
const ITEM = '[role="menuitem"], [role="menuitemcheckbox"], [role="menuitemradio"]'

let holders = 0

/** The listeners are there once, for as long as anybody holds them. */
export function installMenuKeyboard(): Off {
  holders += 1
  document.addEventListener('keydown', handleMenuKeys, true)
  document.addEventListener('contextmenu', recordMenuSelection, true)
  let isHeld = true
  return () => {
    if (isHeld) holders -= 1
    isHeld = false
    if (holders > 0) return
    document.removeEventListener('keydown', handleMenuKeys, true)
    document.removeEventListener('contextmenu', recordMenuSelection, true)
  }
}

// Keys -------------------------------------------------------------------------------------------------------------------

function handleMenuKeys(event: KeyboardEvent) {
  if (isComposing(event) || event.defaultPrevented) return
  const focused = document.activeElement
  const isMenuKey = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey && !hasCommandModifier(event))
  if (isMenuKey) return openContextMenu(event, focused)
  if (isEditableTarget(focused)) return

  const menu = currentMenu(focused)
  const item = menu && (itemWithChord(menu, event) ?? itemWithLetter(menu, event))
  if (!item) return
  event.preventDefault()
  event.stopPropagation()
  // A letter that is still held has opened this submenu: it mustn't choose in it too.
  if (item.ariaDisabled !== 'true' && !event.repeat) choose(item)
}

function openContextMenu(event: KeyboardEvent, focused: Element | null) {
  if (!focused || focused === document.body || focused.closest(MENU)) return
  // Fields have a menu of their own. Only macOS has no key for that, and a review would be left without any.
  if (isEditableTarget(focused) && !(isMac && focused.closest(REVIEW_EDITOR))) return
  event.preventDefault()
  focused.dispatchEvent(new PointerEvent('contextmenu', { bubbles: true, cancelable: true }))
}

/** A menu that fades out is still on the page. */
const isOpen = (menu: Element) => !menu.closest('[hidden], [data-closed], [data-ending-style]')

function currentMenu(focused: Element | null): Element | undefined {
  const around = focused?.closest(MENU)
  return around && isOpen(around) ? around : [...document.querySelectorAll(MENU)].findLast(isOpen)
}

/** Without those of its submenus. */
const ownElements = (menu: Element, selector: string) =>
  [...menu.querySelectorAll<HTMLElement>(selector)].filter((element) => element.closest(MENU) === menu)

/** Enter and Escape belong to the menu itself, whatever stands beside an item. */
function itemWithChord(menu: Element, event: KeyboardEvent): HTMLElement | undefined {
  if (event.key === 'Enter' || event.key === 'Escape') return undefined
  return ownElements(menu, '[data-menu-chord]').find((item) => keyEventMatches(item.dataset.menuChord!, event, isMac))
}

function itemWithLetter(menu: Element, event: KeyboardEvent): HTMLElement | undefined {
  const letter = pressedLetter(event)
  return letter ? ownElements(menu, ITEM).find((item) => menuItemLetter(item) === letter) : undefined
}

/** The letter that it was given, else the one that stands at its end as its shortcut. */
export function menuItemLetter(item: HTMLElement): string | null {
  const given = item.dataset.letter ?? item.parentElement?.dataset.letter
  if (given) return given.toUpperCase()
  const shortcut = item.lastElementChild?.textContent.trim() ?? ''
  return /^(?:⌥⌘|⌘⌥|Alt\+Ctrl\+|Ctrl\+Alt\+)?([A-Z])$/.exec(shortcut)?.[1] ?? null
}

function choose(item: HTMLElement) {
  if (item.ariaHasPopup !== 'menu') return item.click()
  item.focus()
  const key = isRtlElement(item) ? 'ArrowLeft' : 'ArrowRight'
  item.dispatchEvent(new KeyboardEvent('keydown', { key, code: key, bubbles: true, cancelable: true }))
}

// What was selected ------------------------------------------------------------------------------------------------------

/** An opening menu takes the focus, and may end the selection with it. So it is noted before. */
let selected: { text: string; message: string | null } = { text: '', message: null }

export function messageIdOf(node: EventTarget | null): string | null {
  const element = node instanceof Element ? node : node instanceof Node ? node.parentElement : null
  return element?.closest('[data-message-id]')?.getAttribute('data-message-id') ?? null
}

function recordMenuSelection({ target }: Event) {
  const selection = getSelection()
  const text = selection && !selection.isCollapsed ? selection.toString().trim() : ''
  const message = messageIdOf(target)
  selected = { text, message: text && messageIdOf(selection?.anchorNode ?? null) === message ? message : null }
}

/** What was selected in this message when its menu was asked for. */
export const menuSelectionText = (messageId: string): string | null =>
  selected.message === messageId ? selected.text : null
