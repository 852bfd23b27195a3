import { nearestScrollOffset } from './navigation.ts'

const scrolls = (el: Element) =>
  el.scrollHeight > el.clientHeight && /^(auto|scroll)$/.test(getComputedStyle(el).overflowY)

/** Scrolls the nearest scroller up to the boundary, and nothing around it: the page stays where the person has it. */
export function scrollIntoNearestView(el: HTMLElement, boundary: Element | null | undefined): void {
  for (let at = el.parentElement; at; at = at === boundary ? null : at.parentElement) {
    if (!scrolls(at)) continue
    const style = getComputedStyle(at)
    const start = el.getBoundingClientRect().top - at.getBoundingClientRect().top - at.clientTop + at.scrollTop
    const [before, after] = [style.scrollPaddingTop, style.scrollPaddingBottom].map((text) => Number.parseFloat(text))
    const offset = nearestScrollOffset(at.scrollTop, at.clientHeight, start, el.offsetHeight, before || 0, after || 0)
    const top = Math.min(offset, at.scrollHeight - at.clientHeight)
    if (top !== at.scrollTop) at.scrollTop = top
    return
  }
}
