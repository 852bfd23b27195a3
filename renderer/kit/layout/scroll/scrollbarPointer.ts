/** Pulling the thumb of a scroll bar, pressing its track, and turning the wheel over it. */
import { listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { createDragArbiter } from '#renderer/kit/overlay/dragArbiter.ts'
import { repeatWhileHeld } from '#renderer/kit/overlay/swipe.ts'
import {
  type AxisMetrics,
  clampedPosition,
  maxScrollOffset,
  renderedScale,
  type ScrollAxis,
  suspendScrollSnap,
  thumbDragPosition,
  thumbGeometry,
  trackJumpPosition,
  trackPageStep,
  trackPointerOffset,
  trackPressSide,
  wheelDeltaPixels,
} from './geometry.ts'
import type { ScrollAreaOptions, ScrollAreaState } from './state.ts'

/**
 * The scroll area as the pointer code sees it. The viewport can be null, so every handler checks
 * it before measuring or scrolling.
 */
interface ScrolledView {
  viewport(): HTMLElement | null
  isRtl(): boolean
  readDirection(): void
  measure(): Record<ScrollAxis, AxisMetrics>
  trackLength(axis: ScrollAxis): number
  scrollTo(axis: ScrollAxis, position: number, behavior?: ScrollBehavior): void
  stopEase(): void
  releaseEnd(): void
  showBars(): void
}

/**
 * Track and thumb presses share one arbiter, and `pressed` remembers which element the running
 * press belongs to, so that unbinding that element can cancel it.
 */
export function createScrollbarPointer(
  { store, onDestroy }: PrimitiveContext<ScrollAreaOptions, ScrollAreaState>,
  view: ScrolledView,
) {
  const arbiter = createDragArbiter(onDestroy)
  /** The element that a running press belongs to. */
  let pressed: HTMLElement | null = null
  const thumbs: Record<ScrollAxis, Set<HTMLElement>> = { x: new Set(), y: new Set() }

  // Needs a viewport, which both callers check first. Position and scale are taken once at the
  // press, and each move is worked out from that start, so rounding does not add up over a long
  // pull.
  function pull(el: HTMLElement, axis: ScrollAxis, event: PointerEvent) {
    const viewport = view.viewport()!
    const start = clampedPosition(view.measure()[axis])
    const scale = renderedScale(el, axis)
    const restoreSnap = suspendScrollSnap(viewport)
    // In right-to-left text the horizontal end lies on the left: at scale 1, a move of -30 px
    // counts as 30 px toward the end.
    const towardEnd = axis === 'x' && view.isRtl() ? -1 : 1
    view.stopEase()
    pressed = el
    store.set({ dragging: axis })
    view.showBars()
    arbiter.start(el, event, {
      cancelOnEscape: true,
      onMove({ x, y }) {
        const way = axis === 'x' ? x - event.clientX : y - event.clientY
        const metrics = view.measure()[axis]
        // Pointer moves come in drawn pixels: at a scale of 2, a way of 30 px makes 15 layout
        // pixels.
        const distance = (way / scale) * towardEnd
        view.scrollTo(axis, thumbDragPosition(start, distance, metrics, view.trackLength(axis)))
      },
      onEnd(last, cancelled) {
        // Escape hands over the last move.
        if (cancelled && last.type === 'pointermove') view.scrollTo(axis, start)
        // Snapping comes back only after the scroll to the start position, which still runs with
        // it suspended.
        restoreSnap()
        pressed = null
        store.set({ dragging: null })
        view.showBars()
      },
    })
  }

  function pressTrack(el: HTMLElement, axis: ScrollAxis, event: PointerEvent) {
    if (!view.viewport() || !arbiter.accepts(event)) return
    event.preventDefault()
    // The direction has to be read before the first offset is taken, since offsetOf asks isRtl.
    if (axis === 'x') view.readDirection()
    const track = view.trackLength(axis)
    const metrics = view.measure()[axis]
    const offsetOf = (at: { clientX: number; clientY: number }) => trackPointerOffset(at, el, axis, view.isRtl())
    let offset = offsetOf(event)

    if (event.altKey) {
      view.scrollTo(axis, trackJumpPosition(offset, metrics, track))
      // With a thumb bound on this axis, the Alt press goes on as a pull, run by the track
      // element. Pull measures again, after the jump.
      if (thumbs[axis].size) pull(el, axis, event)
      return
    }
    const side = trackPressSide(offset, thumbGeometry(metrics, track))
    if (!side) return
    if (side < 0 && axis === 'y') view.releaseEnd()
    view.stopEase()

    // Paging counts from its own position, not from the one the viewport reports at each step, so
    // a step builds on the target of the step before.
    let position = clampedPosition(metrics)
    const page = (): boolean => {
      const now = view.measure()[axis]
      const max = maxScrollOffset(now)
      // The thumb is placed where the local position puts it. Once it reaches the pointer, or the
      // pointer has moved to its other side, there is nothing more to page.
      if (trackPressSide(offset, thumbGeometry({ ...now, position }, view.trackLength(axis))) !== side) return false
      // Clamped to the range: from 900 with a step of 180 and a maximum of 1000 it lands on 1000,
      // and the result below is then false.
      position = Math.min(Math.max(position + side * trackPageStep(now.client), 0), max)
      view.scrollTo(axis, position, 'auto')
      return position > 0 && position < max
    }
    const stop = repeatWhileHeld(page)
    pressed = el
    arbiter.start(el, event, {
      onMove({ x, y }) {
        offset = offsetOf({ clientX: x, clientY: y })
      },
      onEnd() {
        stop()
        pressed = null
      },
    })
  }

  function pressThumb(el: HTMLElement, axis: ScrollAxis, event: PointerEvent) {
    if (!view.viewport() || !arbiter.accepts(event)) return
    // Keeps a track around the thumb from taking the same press as a press on the track.
    event.stopPropagation()
    event.preventDefault()
    if (axis === 'x') view.readDirection()
    pull(el, axis, event)
  }

  function turnWheel(event: WheelEvent) {
    const viewport = view.viewport()
    if (!viewport || event.ctrlKey) return
    const { x, y } = view.measure()
    const left = wheelDeltaPixels(event.deltaX, event.deltaMode, x.client)
    const top = wheelDeltaPixels(event.deltaY, event.deltaMode, y.client)
    // Toward the end at least one whole pixel must be left: with a maximum of 500 and a position
    // of 499.6 the bar counts as being at its end.
    const canMove = (metrics: AxisMetrics, delta: number) =>
      delta < 0 ? metrics.position > 0 : delta > 0 && maxScrollOffset(metrics) - metrics.position >= 1
    // When neither axis can move, the event keeps its default action, so the wheel can still
    // scroll what lies around. The sign of `left` is turned only for this check; scrollBy takes it
    // as it came.
    if (!canMove(x, view.isRtl() ? -left : left) && !canMove(y, top)) return
    event.preventDefault()
    if (top < 0) view.releaseEnd()
    else view.stopEase()
    viewport.scrollBy({ left, top, behavior: 'instant' })
  }

  const cancelOn = (el: HTMLElement) => {
    if (pressed === el) arbiter.cancel()
  }

  return {
    // The wheel listener must not be passive, because turnWheel calls preventDefault. Unbinding
    // also ends a press that is still running on this track.
    bindTrack(el: HTMLElement, axis: ScrollAxis): Cleanup {
      const stops = [
        listen(el, 'pointerdown', (event) => pressTrack(el, axis, event)),
        // The focus stays where it is.
        listen(el, 'mousedown', (event) => event.preventDefault()),
        listen(el, 'wheel', turnWheel, { passive: false }),
      ]
      return () => {
        for (const stop of stops) stop()
        cancelOn(el)
      }
    },

    bindThumb(el: HTMLElement, axis: ScrollAxis): Cleanup {
      thumbs[axis].add(el)
      const stop = listen(el, 'pointerdown', (event) => pressThumb(el, axis, event))
      return () => {
        stop()
        thumbs[axis].delete(el)
        cancelOn(el)
      }
    },
  }
}
