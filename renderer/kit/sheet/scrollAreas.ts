/** The lists inside a sheet, which scroll where it doesn't move. */
import type { ScrollState } from './reduceSheet.ts'

export const scrollsByItself = (el: Element) => /auto|scroll/.test(getComputedStyle(el).overflowY)

/** The nearest that has something to scroll, up to the sheet itself. */
export function findScrollArea(node: EventTarget | null, sheet: HTMLElement): HTMLElement | null {
  if (!(node instanceof Element) || !sheet.contains(node)) return null
  for (let at: Element | null = node; at; at = at === sheet ? null : at.parentElement) {
    if (at instanceof HTMLElement && at.scrollHeight > at.clientHeight + 1 && scrollsByItself(at)) return at
  }
  return null
}

export const scrollStateOf = ({ scrollTop, scrollHeight, clientHeight }: HTMLElement): ScrollState => ({
  atStart: scrollTop <= 0.5,
  atEnd: scrollTop >= scrollHeight - clientHeight - 1,
})
