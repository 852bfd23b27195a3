/** Remembers where the focus was when a popup opened, and gives it back. */
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import { canTakeFocus } from '#renderer/kit/core/focus/tabbing.ts'
import { activeElementDeep, containsComposed } from '#renderer/kit/core/page/dom.ts'
import type { FinalFocus, PopupControllerOptions, PopupOpener } from '#renderer/kit/core/types.ts'
import { activeLayers, layerContaining, recentlyClosedTarget } from './layers.ts'
import { isTypingTarget } from './shortcuts.ts'
import { placeOfTrigger, tabbableNear, type TriggerPlace } from './triggerPlace.ts'

type Test = (el: HTMLElement) => boolean

/** The focused element, unless nothing is. */
export function focusedElement(doc: Document): HTMLElement | null {
  const focused = activeElementDeep(doc)
  return focused instanceof HTMLElement && focused !== doc.body ? focused : null
}

/** Moves the focus there, and tells whether it went. */
const takesFocus: Test = (el) => {
  if (!canTakeFocus(el)) return false
  focusQuietly(el)
  return containsComposed(el.shadowRoot ?? el, activeElementDeep(el.ownerDocument))
}

function resolveFocusTarget(value: FinalFocus, doc: Document): HTMLElement | null {
  const target = typeof value === 'function' ? value() : value
  return typeof target === 'string' ? doc.querySelector<HTMLElement>(target) : (target ?? null)
}

/** Nothing outside of it takes the focus while it is open. */
const dialogBelow = (content: HTMLElement) => activeLayers().findLast(({ el, modal }) => modal && el !== content)?.el

export function createFocusReturn(
  { trigger, returnTrigger = trigger, finalFocus }: PopupControllerOptions,
  initiallyOpen: boolean,
) {
  let before: HTMLElement | null = null
  /** Nobody pressed the trigger, or the press has left the focus where somebody writes: there it belongs back. */
  let prefersBefore = initiallyOpen
  let fallback: (test: Test) => HTMLElement | null = () => null
  let place: TriggerPlace = []
  let resolving = false

  function pick(content: HTMLElement, test: Test): HTMLElement | null {
    const accepts = (el: HTMLElement | null | undefined): el is HTMLElement => !!el && !content.contains(el) && test(el)
    const earlier = [() => before, () => fallback(accepts)]
    const candidates = [
      ...(prefersBefore ? [...earlier, returnTrigger] : [returnTrigger, ...earlier]),
      () => tabbableNear(place, content),
      trigger,
      () => dialogBelow(content),
    ]
    for (const candidate of candidates) {
      const el = candidate()
      if (accepts(el)) return el
    }
    return null
  }

  return {
    opening(opener: PopupOpener, doc: Document) {
      before = focusedElement(doc)
      prefersBefore = opener === 'imperative' || isTypingTarget(before)
      const around = layerContaining(before)
      const closed = recentlyClosedTarget()
      fallback = around ? (test) => around.returnTarget(test) : (test) => (closed && test(closed) ? closed : null)
    },

    mounting(content: HTMLElement, opener: PopupOpener) {
      const focused = focusedElement(content.ownerDocument)
      if (opener === 'initial' && !before && !content.contains(focused)) before = focused
      const from = returnTrigger()
      if (from || !trigger()) place = placeOfTrigger(from)
    },

    /** Where the focus would go, without moving it. Two popups may each have been opened from the other. */
    target(content: HTMLElement, test: Test = canTakeFocus): HTMLElement | null {
      if (resolving) return null
      resolving = true
      try {
        return pick(content, test)
      } finally {
        resolving = false
      }
    },

    giveBack(content: HTMLElement) {
      const final = finalFocus?.() ?? 'trigger'
      if (final === 'none') return
      const wanted = final === 'trigger' ? null : resolveFocusTarget(final, content.ownerDocument)
      if (wanted && !content.contains(wanted) && takesFocus(wanted)) return
      pick(content, takesFocus)
    },
  }
}
