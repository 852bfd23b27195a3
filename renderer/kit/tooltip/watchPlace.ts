/*
 * Measures an element once at the start and compares it with that first rectangle whenever a
 * scroll or a size change may have moved it. Window and visual viewport resizes are reported
 * without measuring. The caller owns the returned cleanup, and until it runs the callback may come
 * many times.
 */
import { listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

/**
 * In CSS pixels, and exclusive: a shift of exactly 0.5 is still no move.
 */
const TOLERANCE = 0.5

/** Calls back once the element stands elsewhere, or has another size, or the window has. */
export function watchPlace(el: HTMLElement, onMove: () => void): Cleanup {
  // Never renewed, so slow drift adds up: two shifts of 0.3 make 0.6 and count as a move, though
  // neither would alone.
  const before = el.getBoundingClientRect()
  const check = () => {
    const now = el.getBoundingClientRect()
    const moved = (['left', 'top', 'width', 'height'] as const).some(
      (side) => Math.abs(now[side] - before[side]) > TOLERANCE,
    )
    if (moved) onMove()
  }
  const view = el.ownerDocument.defaultView ?? window
  // A ResizeObserver also reports once when it starts to observe. Going through `check` keeps that
  // first report from passing for a move.
  const observer = new ResizeObserver(check)
  // The ancestors are observed too, since an element can be pushed aside while its own size stays
  // the same. The walk ends below the body.
  for (let at: Element | null = el; at && at !== el.ownerDocument.body; at = at.parentElement) observer.observe(at)
  // Scroll events of inner scrollers don't bubble, so without `capture` the window would miss
  // them.
  const stops = [listen(view, 'scroll', check, { capture: true, passive: true }), listen(view, 'resize', onMove)]
  // Pinch zoom and an on-screen keyboard can resize the visual viewport while the window keeps its
  // size.
  if (view.visualViewport) stops.push(listen(view.visualViewport, 'resize', onMove))
  return () => {
    observer.disconnect()
    for (const stop of stops) stop()
  }
}
