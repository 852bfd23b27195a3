/** What stands on the page right now, as far as keys and the focus care. */

/** Null when the focus is on nothing in particular. */
export function focusedElement(): HTMLElement | null {
  const element = document.activeElement
  return element instanceof HTMLElement && element !== document.body ? element : null
}

export const hasLayoutBox = (element: Element | null | undefined): element is HTMLElement =>
  element instanceof HTMLElement && element.isConnected && element.getClientRects().length > 0

/** Answers whether the element took it. */
export function giveFocus(element: HTMLElement | null | undefined, { preventScroll = true } = {}): boolean {
  element?.focus({ preventScroll })
  return !!element && document.activeElement === element
}

export const all = (selector: string, root: ParentNode = document): HTMLElement[] => [
  ...root.querySelectorAll<HTMLElement>(selector),
]

export const COMPOSER_FIELD = '[data-composer] textarea:not([disabled])'

/** Of what the right panel shows. */
export const PRESSED_TAB = '[data-pane-tab][aria-pressed="true"]'

/** The ids of what makes a side panel wider. It stands beside the panel, which says by `aria-owns` that it is its own. */
export const dividers = { left: 'resize-sidebar', right: 'resize-panel' }
