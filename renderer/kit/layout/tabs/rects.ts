/** Where an element stands in its container, in layout pixels: no matter how the page is scaled or scrolled. */
import type { Cleanup } from '#renderer/kit/core/types.ts'

/**
 * Here right and bottom are distances from the far edges of the scrollable content, not
 * coordinates: with a scrollWidth of 400, a left of 100 and a width of 60, right is 240.
 */
export interface RectWithin {
  left: number
  top: number
  right: number
  bottom: number
  width: number
  height: number
}

/**
 * Text that does not start with a number counts as 0.
 */
const number = (text: string) => Number.parseFloat(text) || 0

/**
 * Gives the border box with its fractions. For a content box padding and border are added: 100 px
 * with 5 px padding and 3 px border on both sides makes 116.
 */
export function cssBoxSize(el: HTMLElement): { width: number; height: number } {
  const style = getComputedStyle(el)
  const along = (size: string, ...edges: string[]) =>
    Number.parseFloat(size) +
    (style.boxSizing === 'border-box' ? 0 : edges.reduce((sum, edge) => sum + number(edge), 0))
  const width = along(style.width, style.paddingLeft, style.paddingRight, style.borderLeftWidth, style.borderRightWidth)
  const height = along(
    style.height,
    style.paddingTop,
    style.paddingBottom,
    style.borderTopWidth,
    style.borderBottomWidth,
  )
  // A computed size can be "auto", as for inline elements; then the whole-pixel offset sizes have
  // to do.
  return Number.isFinite(width) && Number.isFinite(height)
    ? { width, height }
    : { width: el.offsetWidth, height: el.offsetHeight }
}

interface Offset {
  left: number
  top: number
}

const isMoved = (el: Element) => {
  const { transform, translate, scale, rotate } = getComputedStyle(el)
  return [transform, translate, scale, rotate].some((value) => value && value !== 'none')
}

/** The browser gives whole pixels here; where nothing else plays a part, the drawn boxes tell the rest. */
export function offsetWithinParent(el: HTMLElement, parent: HTMLElement): Offset {
  // offsetLeft starts at the padding edge of the parent, so its border is added to count from the
  // border box, as the drawn boxes below do.
  const whole = { left: el.offsetLeft + parent.clientLeft, top: el.offsetTop + parent.clientTop }
  if (parent === el.ownerDocument.body || isMoved(el)) return whole
  for (let at = el.parentElement; at && at !== parent; at = at.parentElement) {
    // A scrolled or transformed element in between shifts the drawn box but not the layout offset,
    // so the two could not be compared.
    if (at.scrollLeft || at.scrollTop || isMoved(at)) return whole
  }
  const [box, around] = [el.getBoundingClientRect(), parent.getBoundingClientRect()]
  const size = cssBoxSize(parent)
  // Scales the drawn distance back to layout pixels: 27.75 px in a parent 200 px wide but drawn at
  // 100 px gives 55.5. The result counts only within one pixel of the whole value, which also
  // turns down the outcome of dividing by a drawn size of 0.
  const refine = (value: number, distance: number, drawn: number, own: number, scrolled: number) => {
    const exact = (distance * own) / drawn + scrolled
    return Math.abs(exact - value) < 1 ? exact : value
  }
  return {
    left: refine(whole.left, box.left - around.left, around.width, size.width, parent.scrollLeft),
    top: refine(whole.top, box.top - around.top, around.height, size.height, parent.scrollTop),
  }
}

/**
 * Adds up the steps along the chain of offset parents; the last element, which has none, adds its
 * plain offset.
 */
function documentOffset(el: HTMLElement): Offset {
  const sum = { left: 0, top: 0 }
  let at = el
  while (at.offsetParent instanceof HTMLElement) {
    const { left, top } = offsetWithinParent(at, at.offsetParent)
    sum.left += left
    sum.top += top
    at = at.offsetParent
  }
  return { left: sum.left + at.offsetLeft, top: sum.top + at.offsetTop }
}

/**
 * Both offsets start from the same origin, so their difference is the distance between the border
 * boxes. Taking off the container's border counts from its padding edge, where absolutely
 * positioned children start.
 */
export function offsetRectWithin(el: HTMLElement, container: HTMLElement): RectWithin {
  const [own, around] = [documentOffset(el), documentOffset(container)]
  const left = own.left - around.left - container.clientLeft
  const top = own.top - around.top - container.clientTop
  const { width, height } = cssBoxSize(el)
  return {
    left,
    top,
    width,
    height,
    right: container.scrollWidth - (left + width),
    bottom: container.scrollHeight - (top + height),
  }
}

interface TrackedIndicator {
  list(): HTMLElement | null
  active(): HTMLElement | null
  itemSelector: string
  /** Tells when another item is active, or the items are others. */
  subscribe(listener: () => void): Cleanup
  write(rect: RectWithin | undefined): void
}

/** Reports where the active item stands, whatever moves it. */
export function trackIndicatorRect({ list, active, itemSelector, subscribe, write }: TrackedIndicator): Cleanup {
  let watched: readonly Element[] = []
  let on = true
  const measure = () => {
    const [container, el] = [list(), active()]
    // Undefined tells the writer that there is no list or no active item.
    write(container && el ? offsetRectWithin(el, container) : undefined)
  }
  const resizes = new ResizeObserver(measure)
  function sync() {
    // The queued first run can come after the cleanup, and must not start observing again.
    if (!on) return
    const container = list()
    // Every item is watched, not just the active one, because a wider tab before it moves it
    // without changing its size.
    const wanted = container ? [container, ...container.querySelectorAll(itemSelector)] : []
    // Observing an element makes the observer report once, so the set is renewed only when its
    // elements or their order differ.
    if (wanted.length !== watched.length || wanted.some((el, at) => el !== watched[at])) {
      resizes.disconnect()
      for (const el of wanted) resizes.observe(el)
      watched = wanted
    }
    // Needed even with the same items, since another one may have become active.
    measure()
  }
  queueMicrotask(sync)
  const stop = subscribe(sync)
  return () => {
    on = false
    stop()
    resizes.disconnect()
  }
}
