/** Small questions about the page and its elements, shadow trees included. */
import type { Cleanup } from '#renderer/kit/core/types.ts'

export const HAS_DOM = typeof window !== 'undefined' && typeof document !== 'undefined'

// The system ------------------------------------------------------------------------------------------------------------

let apple: boolean | undefined

export function isApplePlatform(): boolean {
  apple ??= HAS_DOM && /Mac|iPhone|iPad|iPod/.test(navigator.platform || navigator.userAgent)
  return apple
}

/** What a component shows before it knows: the first render is the same everywhere. */
export const initialApplePlatform = false

export function isIosDevice(): boolean {
  if (!HAS_DOM) return false
  return (
    /iPhone|iPad|iPod/.test(navigator.platform) || (navigator.platform === 'MacIntel' && navigator.maxTouchPoints > 1)
  )
}

export const supportsPopover = HAS_DOM && 'popover' in HTMLElement.prototype

export const reducedMotionQueryMatches = () => HAS_DOM && matchMedia('(prefers-reduced-motion: reduce)').matches

// Events ----------------------------------------------------------------------------------------------------------------

export function listen<Type extends keyof HTMLElementEventMap>(
  target: EventTarget,
  type: Type,
  handler: (event: HTMLElementEventMap[Type]) => void,
  options?: AddEventListenerOptions | boolean,
): Cleanup
export function listen(
  target: EventTarget,
  type: string,
  handler: (event: Event) => void,
  options?: AddEventListenerOptions | boolean,
): Cleanup
export function listen(
  target: EventTarget,
  type: string,
  handler: (event: never) => void,
  options?: AddEventListenerOptions | boolean,
): Cleanup {
  const listener = handler as EventListener
  target.addEventListener(type, listener, options)
  return () => target.removeEventListener(type, listener, options)
}

interface MaybeComposing {
  isComposing?: boolean
  keyCode?: number
  nativeEvent?: MaybeComposing
}

/** Whether an input method is at work: then the key belongs to it. Takes React's events too. */
export function isComposing(event: MaybeComposing): boolean {
  const { isComposing, keyCode } = event.nativeEvent ?? event
  return isComposing === true || keyCode === 229
}

/** For actions that run without an event of their own; who hears it may prevent what follows. */
export const newSelectEvent = () => new Event('select', { cancelable: true })

/** The element that an event really began at, inside shadow trees too. */
export const eventTarget = (event: Event) => (event.composedPath()[0] ?? event.target) as Node | null

// Elements --------------------------------------------------------------------------------------------------------------

export const isRtlElement = (el: Element | null | undefined) => !!el && getComputedStyle(el).direction === 'rtl'

export function activeElementDeep(doc: Document): Element | null {
  let active = doc.activeElement
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement
  return active
}

/** The node, then each slot and each shadow host that one meets on the way up. */
export function* composedAncestors(node: Node | null | undefined): Generator<Node> {
  if (!node) return
  yield node
  let at: Node | null = node
  while (at) {
    const slot: Node | null = at instanceof Element || at instanceof Text ? at.assignedSlot : null
    const up: Node | null = slot ?? at.parentNode ?? (at instanceof ShadowRoot ? at.host : null)
    if (up && up !== at.parentNode) yield up
    at = up
  }
}

export function containsComposed(container: Node | null | undefined, node: Node | null | undefined): boolean {
  if (!container || !node) return false
  if (container.contains(node)) return true
  for (const ancestor of composedAncestors(node)) if (container.contains(ancestor)) return true
  return false
}

export function closestComposed(node: Node | null | undefined, selector: string): Element | null {
  for (const ancestor of composedAncestors(node)) {
    const from = ancestor instanceof Element ? ancestor : ancestor.parentElement
    const found = from?.closest(selector)
    if (found) return found
  }
  return null
}

/** Where a popup is rendered: popovers reach the top layer from wherever they are. */
export const portalTarget = (container?: Element | null) => container ?? (supportsPopover ? null : document.body)

export function isOnScrollbar(event: { clientX: number; clientY: number }, el: unknown): boolean {
  if (!(el instanceof Element)) return false
  const { clientWidth, clientHeight } = el
  if (el === el.ownerDocument.documentElement) return event.clientX >= clientWidth || event.clientY >= clientHeight
  if (clientWidth === 0 && clientHeight === 0) return false
  const box = el.getBoundingClientRect()
  const border = getComputedStyle(el)
  const x = event.clientX - box.left
  const y = event.clientY - box.top
  const insideBorders =
    x >= Number.parseFloat(border.borderLeftWidth) &&
    y >= Number.parseFloat(border.borderTopWidth) &&
    x < box.width - Number.parseFloat(border.borderRightWidth) &&
    y < box.height - Number.parseFloat(border.borderBottomWidth)
  const insideContent =
    x >= el.clientLeft && y >= el.clientTop && x < el.clientLeft + clientWidth && y < el.clientTop + clientHeight
  return insideBorders && !insideContent
}
