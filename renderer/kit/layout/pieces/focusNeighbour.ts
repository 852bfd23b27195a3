import { follows } from '#renderer/kit/core/focus/documentOrder.ts'

const NOTICE_FOCUSABLE_SELECTOR =
  'a[href], button:not([disabled]), input:not([disabled]):not([type="hidden"]), select:not([disabled]), ' +
  'textarea:not([disabled]), [tabindex]:not([tabindex="-1"]), [contenteditable="true"]'

/** What is said in a corner is no neighbour of anything, and soon gone. */
const canTakeFocus = (el: HTMLElement) =>
  el.offsetParent !== null && !el.closest('[inert], [data-toast]') && el.checkVisibility({ visibilityProperty: true })

/** Before an element goes: the focus moves to what follows it in its part of the page, or to the last thing before it. */
export function focusNeighbourOf(element: HTMLElement, part: ParentNode = element.ownerDocument): void {
  const others = [...part.querySelectorAll<HTMLElement>(NOTICE_FOCUSABLE_SELECTOR)].filter(
    (other) => !element.contains(other) && canTakeFocus(other),
  )
  const next = others.find((other) => follows(element, other)) ?? others.findLast((other) => follows(other, element))
  next?.focus()
}
