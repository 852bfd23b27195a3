/** Whether the person is at something: points at it, works in it, or has left the window. */
import { activeElementDeep, containsComposed, eventTarget, listen } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

interface AttentionHandlers {
  hover(on: boolean): void
  /** `from`: what outside had the focus before. */
  focus(on: boolean, from?: HTMLElement | null): void
  away(reason: 'window-blur' | 'page-hide', on: boolean): void
}

export function watchHoverFocusAway(el: HTMLElement, { hover, focus, away }: AttentionHandlers): Cleanup {
  const doc = el.ownerDocument
  const view = doc.defaultView ?? window
  const isInside = (node: EventTarget | null) => node instanceof Node && containsComposed(el, node)
  const pointed = (on: boolean) => (event: PointerEvent) => {
    if (event.pointerType !== 'touch') hover(on)
  }
  let stopLeaving: Cleanup | undefined
  const hidden = () => away('page-hide', doc.visibilityState === 'hidden')
  const stops = [
    listen(el, 'pointerenter', pointed(true)),
    listen(el, 'pointerleave', pointed(false)),
    listen(el, 'focusin', ({ relatedTarget: from }) =>
      focus(true, from instanceof HTMLElement && !isInside(from) ? from : null),
    ),
    listen(el, 'focusout', (event) => {
      const { relatedTarget: into } = event
      if (into) {
        if (!isInside(into)) focus(false)
        return
      }
      const left = eventTarget(event)
      queueMicrotask(() => {
        if (!doc.hasFocus() || activeElementDeep(doc) !== left) focus(false)
      })
    }),
    listen(view, 'blur', ({ target }) => {
      if (target !== view) return
      // To a frame of the page, the person has gone nowhere; which element has the focus, the window knows a moment later.
      stopLeaving = afterTask(() => {
        if (doc.activeElement?.localName !== 'iframe') away('window-blur', true)
      })
    }),
    listen(view, 'focus', ({ target }) => {
      if (target !== view) return
      stopLeaving?.()
      away('window-blur', false)
    }),
    listen(doc, 'visibilitychange', hidden),
  ]
  if (doc.visibilityState === 'hidden') hidden()
  return () => {
    stopLeaving?.()
    for (const stop of stops) stop()
  }
}
