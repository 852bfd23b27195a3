/** How a tooltip and its trigger are told to a screen reader. All of it works while the tooltip sleeps. */
import type { Cleanup, PartRecord } from '#renderer/kit/core/types.ts'
import { visibleText } from '#renderer/kit/overlay/typeahead.ts'
import type { TooltipState } from './tooltipBehavior.ts'

const collapse = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim()

export const tooltipContentId = (id: string) => `${id}-content`

/** Whether the element is called something, were the tooltip not there. */
export function hasAccessibleName(el: Element, tooltipId: string): boolean {
  const isNamed = (attribute: string) => !!el.getAttribute(attribute)?.trim()
  if (isNamed('aria-label') || isNamed('title')) return true
  if (isNamed('aria-labelledby') && el.getAttribute('aria-labelledby') !== tooltipId) return true
  return !!visibleText(el).trim() || !!el.querySelector("img[alt]:not([alt=''])")
}

/** An icon is named by its tooltip; words are described by it. */
export const tooltipIsLabel = ({ type, unnamed }: TooltipState) => (type === undefined ? unnamed : type === 'label')

/** Looks a moment later, when the trigger has its content. */
export function probeName(el: HTMLElement, { id, key, store }: PartRecord<TooltipState>): void {
  queueMicrotask(() => {
    if (store.get().trigger === key && el.isConnected) {
      store.set({ unnamed: !hasAccessibleName(el, tooltipContentId(id)) })
    }
  })
}

// The words of the tooltip ---------------------------------------------------------------------------------------------

/** By content element: the label that was written last. */
const written = new WeakMap<Element, string | null>()
let observer: MutationObserver | undefined

/** What is only drawn (the caps of a key) isn't read: then the element says its words itself. */
function updateLabel(el: Element) {
  const last = written.get(el) ?? null
  const present = el.getAttribute('aria-label')
  if (present !== null && present !== last) return
  const words = collapse(visibleText(el))
  const wanted = words === collapse(el.textContent) ? null : words
  if (wanted === last) return
  written.set(el, wanted)
  if (wanted === null) el.removeAttribute('aria-label')
  else el.setAttribute('aria-label', wanted)
}

function hear(records: MutationRecord[]) {
  const changed = new Set<Element>()
  for (const { target } of records) {
    for (let at: Node | null = target; at; at = at.parentNode)
      if (written.has(at as Element)) changed.add(at as Element)
  }
  for (const el of changed) updateLabel(el)
}

/** Keeps the label of a tooltip's content current. One observer serves all, as pages carry many tooltips. */
export function syncTooltipLabel(el: HTMLElement): Cleanup {
  written.set(el, null)
  updateLabel(el)
  observer ??= new MutationObserver(hear)
  observer.observe(el, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: ['aria-hidden', 'hidden'],
  })
  return () => {
    const last = written.get(el)
    written.delete(el)
    if (last && el.getAttribute('aria-label') === last) el.removeAttribute('aria-label')
  }
}
