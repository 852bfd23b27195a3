/** What Tab reaches, and in which order. */
import { follows } from './documentOrder.ts'

export const TABBABLE_SELECTOR =
  "a[href],area[href],button,input:not([type='hidden']),select,textarea,iframe,summary,audio[controls],video[controls],[contenteditable]:not([contenteditable='false']),[tabindex]"

export const FOCUSABLE_SELECTOR =
  'a[href],button,input:not([type="hidden"]),select,textarea,iframe,summary,[contenteditable]:not([contenteditable="false"]),[tabindex]'

/** The browser reports -1 for an editable text, although Tab reaches it. */
const tabIndexOf = (el: HTMLElement) =>
  !el.hasAttribute('tabindex') && el.matches(TABBABLE_SELECTOR) ? 0 : el.tabIndex

/** The radio buttons among which one is chosen: Tab reaches one of them. */
export function radioGroupOf(el: Element): HTMLInputElement[] {
  if (!(el instanceof HTMLInputElement) || el.type !== 'radio' || !el.name) return []
  const candidates =
    el.form?.elements ??
    (el.getRootNode() as ParentNode).querySelectorAll?.(`input[name="${CSS.escape(el.name)}"]`) ??
    []
  return [...candidates].filter(
    (other): other is HTMLInputElement =>
      other instanceof HTMLInputElement && other.type === 'radio' && other.name === el.name && other.form === el.form,
  )
}

function isVisible(el: HTMLElement): boolean {
  if ('checkVisibility' in el) return el.checkVisibility({ visibilityProperty: true })
  const { visibility } = getComputedStyle(el)
  return (el as HTMLElement).getClientRects().length > 0 && visibility !== 'hidden'
}

/** An element that the browser would take the focus to, were it asked. */
export const canTakeFocus = (el: HTMLElement | null | undefined): el is HTMLElement =>
  !!el?.isConnected && !el.closest('[inert]') && !el.matches(':disabled') && isVisible(el)

export function isTabbable(el: Element): el is HTMLElement {
  if (!(el instanceof HTMLElement) || tabIndexOf(el) < 0 || el.matches(':disabled') || el.closest('[inert]'))
    return false
  if (el instanceof HTMLInputElement && el.type === 'radio' && !el.checked) {
    const checked = radioGroupOf(el).find((other) => other.checked)
    if (checked && isTabbable(checked)) return false
  }
  return isVisible(el)
}

export const tabbablesIn = (root: ParentNode): HTMLElement[] =>
  [...root.querySelectorAll(TABBABLE_SELECTOR)].filter(isTabbable)

/** The elements that ask to come first, in the order that they ask for. Slotted ones are ordered by their own tree. */
export function positiveTabOrder(list: readonly HTMLElement[], root: Element): HTMLElement[] {
  const isSlotted = (el: Element) => {
    for (let at: Element | null = el; at && at !== root; at = at.parentElement) if (at.assignedSlot) return true
    return false
  }
  return list.filter((el) => el.tabIndex > 0 && !isSlotted(el)).sort((a, b) => a.tabIndex - b.tabIndex)
}

/** Where Tab would go on from a trigger, were its popup not there. */
export function nextTabbableAfter(trigger: Element, popup: Element): HTMLElement | undefined {
  return tabbablesIn(trigger.ownerDocument.body).find(
    (el) => follows(trigger, el) && !trigger.contains(el) && !popup.contains(el),
  )
}

/** Inertness that comes from around the root doesn't count: it lies on everything alike. */
const isFocusableWithin = (el: Element, root: Element) => {
  if (
    !(el instanceof HTMLElement) ||
    !el.matches(FOCUSABLE_SELECTOR) ||
    tabIndexOf(el) < 0 ||
    el.matches(':disabled')
  ) {
    return false
  }
  const inert = el.closest('[inert]')
  return !inert || inert === root || !root.contains(inert)
}

export function hasFocusableDescendant(root: Element): boolean {
  for (const el of root.querySelectorAll(FOCUSABLE_SELECTOR)) if (isFocusableWithin(el, root)) return true
  return false
}

const byKit = new WeakMap<Element, string>()

export interface KeptTabStop {
  /** To be called when the condition has changed. */
  check(): void
  stop(): void
}

/**
 * Keeps a region reachable by Tab while the condition holds and nothing inside it takes the focus: else the keyboard
 * couldn't scroll it. A `tabindex` that the page wrote stays.
 */
export function keepTabStop(
  el: HTMLElement,
  condition: () => boolean,
  { skipWhenHolding = false }: { skipWhenHolding?: boolean } = {},
): KeptTabStop {
  let holds = hasFocusableDescendant(el)

  const check = () => {
    const present = el.getAttribute('tabindex')
    if (present !== null && present !== byKit.get(el)) return
    const wanted = condition() && !holds ? '0' : skipWhenHolding ? '-1' : null
    if (wanted === present) return
    if (wanted === null) {
      byKit.delete(el)
      el.removeAttribute('tabindex')
    } else {
      byKit.set(el, wanted)
      el.setAttribute('tabindex', wanted)
    }
  }

  const bringsFocusable = (node: Node) =>
    node instanceof Element && (isFocusableWithin(node, el) || hasFocusableDescendant(node))

  const observer = new MutationObserver((records) => {
    const inside = records.filter(({ type, target }) => type !== 'attributes' || target !== el)
    if (!inside.length) return
    const unsure = inside.some(({ type, removedNodes }) => type === 'attributes' || (holds && removedNodes.length > 0))
    // What was added may be inert, or gone again.
    if (unsure || (!holds && inside.some(({ addedNodes }) => [...addedNodes].some(bringsFocusable)))) {
      holds = hasFocusableDescendant(el)
    }
    check()
  })
  observer.observe(el, {
    subtree: true,
    childList: true,
    attributeFilter: ['tabindex', 'disabled', 'href', 'contenteditable', 'inert'],
  })
  check()
  return { check, stop: () => observer.disconnect() }
}
