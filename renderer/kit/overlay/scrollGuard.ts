/** On iOS a finger scrolls the page behind a dialog, whatever its style says. This stops it, and only it. */
import { listen } from '#renderer/kit/core/page/dom.ts'
import { injectStyleSheet } from '#renderer/kit/core/page/styleSheets.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

/** Whose the gesture is: a pinch is the browser's, a list's scrolling its own; the rest would move the page. */
type Gesture = 'browser' | 'element' | 'page'

export function installScrollGuard(el: HTMLElement): Cleanup {
  const doc = el.ownerDocument
  injectStyleSheet(
    doc,
    'ui-sdk-scroll-guard',
    '@layer ui-sdk { [data-scroll-guard], [data-scroll-guard] * { overscroll-behavior: contain } }',
  )
  const marks = !el.hasAttribute('data-scroll-guard')
  if (marks) el.setAttribute('data-scroll-guard', '')

  let gesture: Gesture = 'browser'
  const stops = [
    listen(
      doc,
      'touchstart',
      (event) => {
        gesture = gestureOf(event, doc)
      },
      { capture: true, passive: true },
    ),
    listen(
      doc,
      'touchmove',
      (event) => {
        if (gesture === 'page' && event.cancelable) event.preventDefault()
      },
      { passive: false },
    ),
  ]
  return () => {
    for (const stop of stops) stop()
    if (marks) el.removeAttribute('data-scroll-guard')
  }
}

function gestureOf({ touches, target }: TouchEvent, doc: Document): Gesture {
  const scale = doc.defaultView?.visualViewport?.scale ?? 1
  if (touches.length > 1 || scale !== 1) return 'browser'
  const from = target instanceof Element ? target : null
  const scrolls = isScrollable(from, doc) || from?.closest('input[type="range"]')
  return scrolls || doc.getSelection()?.type === 'Range' ? 'element' : 'page'
}

function isScrollable(from: Element | null, doc: Document): boolean {
  for (let at = from; at && at !== doc.body && at !== doc.documentElement; at = at.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(at)
    const scrollsY = /auto|scroll/.test(overflowY) && at.scrollHeight > at.clientHeight
    const scrollsX = /auto|scroll/.test(overflowX) && at.scrollWidth > at.clientWidth
    if (scrollsX || scrollsY) return true
  }
  return false
}
