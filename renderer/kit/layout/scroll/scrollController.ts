/**
 * Watches one scrolling viewport: measures it at most once a frame, tells the style sheet by attributes and custom
 * properties where it stands, shows and hides the bars, and keeps growing content at its end.
 */
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import { type KeptTabStop, keepTabStop } from '#renderer/kit/core/focus/tabbing.ts'
import { isRtlElement, listen, reducedMotionQueryMatches } from '#renderer/kit/core/page/dom.ts'
import { registerCssProperties } from '#renderer/kit/core/page/styleSheets.ts'
import { afterFrame, afterTask, inMicrotask } from '#renderer/kit/core/page/timing.ts'
import { deriveStateFromOptions } from '#renderer/kit/core/state/derivations.ts'
import type { Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import {
  type AxisMetrics,
  axisOverflows,
  innerScrollerTakesGesture,
  isEditableTarget,
  maxScrollOffset,
  nextStickToEnd,
  releasesStickToEnd,
  SCROLL_AXES,
  SCROLL_AXIS_KEYS,
  type ScrollAxis,
  scrollbarVisible,
  scrollEdges,
  scrollMainAxis,
  thumbGeometry,
} from './geometry.ts'
import { createScrollbarPointer } from './scrollbarPointer.ts'
import { type ScrollAreaOptions, type ScrollAreaState, scrollAreaOptions } from './state.ts'

/**
 * Scrolling counts as over once the position has stood still this long.
 */
const SCROLL_END_MS = 150
/** How much of the way to the end each frame covers. */
const EASE = 0.2

export const NESTED_SCROLL_PROPERTIES = SCROLL_AXES.flatMap((axis) => {
  const { before, after, progress } = SCROLL_AXIS_KEYS[axis]
  return [before, after, progress]
})

type Metrics = Record<ScrollAxis, AxisMetrics>
export type ScrollEdge = 'start' | 'end'
export interface ScrollToOptions {
  behavior?: 'smooth' | 'instant'
}

/**
 * What is remembered of one axis between two measurements. `position` is null before the first one
 * and after the viewport is unbound, so that the next measurement sets a starting point and
 * doesn't pass for scrolling.
 */
interface AxisTimes {
  position: number | null
  changedAt: number
  scrollEnd?: Cleanup
  hide?: Cleanup
  /** The length of the track inside, and how thick the bar is. */
  track: number
  thickness: number
  readonly bars: Set<HTMLElement>
}

const newAxis = (): AxisTimes => ({ position: null, changedAt: 0, track: 0, thickness: 0, bars: new Set() })

export type ScrollAreaController = ReturnType<typeof createScrollAreaController>

/**
 * Root, viewport and bars are bound separately and each binding returns its own cleanup. `update`
 * is the centre: it measures, writes the custom properties, patches the store and lets the bars
 * follow. Scroll events reach it through `schedule`; changes of content, options or gestures call
 * it directly with `resized`.
 */
export function createScrollAreaController(ctx: PrimitiveContext<ScrollAreaOptions, ScrollAreaState>) {
  const { store } = ctx
  const axes = { x: newAxis(), y: newAxis() }
  let root: HTMLElement | null = null
  let viewport: HTMLElement | null = null
  let tabStop: KeptTabStop | null = null
  // Kept between measurements; `measure` reads it anew when the sign of `scrollLeft` contradicts
  // it.
  let rtl = false

  // The one frame that is waiting, however many scroll events arrive before it.
  let pending: Cleanup | null = null
  // Set while the content is on its way to the end; `followEnd` stays out of the way until then.
  let ease: Cleanup | null = null
  /** Where this put the content itself: that is no scrolling of the person's. */
  let ownPosition: number | null = null
  let mouseHeld = false
  // Where the finger was last; anything but null means that a touch is going on.
  let touchY: number | null = null

  // Measuring ------------------------------------------------------------------------------------------------------------

  const readDirection = () => {
    rtl = isRtlElement(viewport)
  }

  // Needs a bound viewport. Positions come out counted from where reading begins: with `rtl`, a
  // `scrollLeft` of -400 becomes 400.
  function measure(): Metrics {
    const el = viewport!
    const { scrollLeft } = el
    // From right to left `scrollLeft` is 0 or less, otherwise 0 or more. A value on the wrong side
    // hints that the direction has changed since it was last read; 0 tells nothing.
    if (scrollLeft && scrollLeft < 0 !== rtl) readDirection()
    return {
      x: { position: rtl ? -scrollLeft : scrollLeft, client: el.clientWidth, scroll: el.scrollWidth },
      y: { position: el.scrollTop, client: el.clientHeight, scroll: el.scrollHeight },
    }
  }

  const written = new WeakMap<HTMLElement, Map<string, string>>()

  // Rounds to hundredths and skips a text that was written before, so 399.996 and 400 both give
  // "400px" and touch the style once. This memory holds only as long as nobody else changes these
  // properties.
  function write(el: HTMLElement | null, property: string, value: number, unit = 'px') {
    if (!el) return
    const text = `${Math.round(value * 100) / 100}${unit}`
    let known = written.get(el)
    if (!known) written.set(el, (known = new Map()))
    if (known.get(property) === text) return
    known.set(property, text)
    el.style.setProperty(property, text)
  }

  function writeThumbs(axis: ScrollAxis, metrics: AxisMetrics) {
    const { bars, track } = axes[axis]
    const { size, offset } = thumbGeometry(metrics, track)
    for (const bar of bars) {
      write(bar, SCROLL_AXIS_KEYS[axis].thumbSize, size)
      // From right to left the thumb rests at the right, and going on moves it to the left.
      write(bar, '--scroll-area-thumb-offset', axis === 'x' && rtl ? -offset : offset)
    }
  }

  function writeCorner(metrics: Metrics) {
    // A corner exists only where two bars meet, so both axes must overflow and have a bar. Its
    // width is the thickness of the vertical bar, its height that of the horizontal one.
    const both = SCROLL_AXES.every((axis) => axisOverflows(metrics[axis]) && axes[axis].bars.size > 0)
    write(root, '--scroll-area-corner-width', both ? axes.y.thickness : 0)
    write(root, '--scroll-area-corner-height', both ? axes.x.thickness : 0)
  }

  /** `resized`: something other than scrolling may have changed. */
  function update(resized = false) {
    // A waiting frame or microtask may run after the element has left the document.
    if (!viewport?.isConnected) return
    // Following may move the content, so it comes first and everything below measures again.
    if (resized) followEnd(measure())
    const metrics = measure()
    const state = store.get()
    const patch: Partial<ScrollAreaState> = {}
    for (const axis of SCROLL_AXES) {
      const keys = SCROLL_AXIS_KEYS[axis]
      const times = axes[axis]
      const { position } = metrics[axis]
      const edges = scrollEdges(metrics[axis])
      // The first measurement gives 0, and so does content that grows while the position stays.
      const delta = times.position === null ? 0 : position - times.position
      times.position = position
      patch[keys.overflow] = axisOverflows(metrics[axis])
      patch[keys.atStart] = edges.atStart
      patch[keys.atEnd] = edges.atEnd
      write(root, keys.before, edges.before)
      write(root, keys.after, edges.after)
      write(root, keys.progress, edges.progress, '')
      writeThumbs(axis, metrics[axis])
      if (!delta) continue
      // Only the vertical axis is ever put at its end by `followEnd`. Landing within a pixel of
      // that place is not marked as scrolling, so it doesn't bring up bars that show while
      // scrolling.
      const isOwn = axis === 'y' && ownPosition !== null && Math.abs(position - ownPosition) < 1
      if (!isOwn) {
        times.changedAt = performance.now()
        patch[keys.scrolling] = true
        // A running timer is kept; it looks at `changedAt` when it wakes, so not every frame has
        // to start a new one.
        times.scrollEnd ??= afterTask(() => endScrolling(axis), SCROLL_END_MS)
      }
      // Asked for own moves as well: they arrive at the end, where a held end stays held.
      if (axis === 'y' && state.stickToEnd) {
        patch.sticking = nextStickToEnd(state.sticking, { delta, after: edges.after })
      }
    }
    writeCorner(metrics)
    // While one scrolls through the middle, mostly the custom properties change; the store is left
    // alone then and its listeners stay quiet.
    const changed = Object.entries(patch).some(([key, value]) => state[key as keyof ScrollAreaState] !== value)
    if (changed) store.set(patch)
    if (changed || resized) {
      tabStop?.check()
      showBars()
    }
  }

  function schedule() {
    // Cleared before `update` runs, so that a scroll caused by it can ask for the next frame.
    pending ??= afterFrame(() => {
      pending = null
      update()
    })
  }

  function endScrolling(axis: ScrollAxis) {
    const times = axes[axis]
    // A timer started at 0 wakes at 150. If the position last changed at 100, then 100 + 150 - 150
    // = 100 ms are left, and it sleeps that long again.
    const left = times.changedAt + SCROLL_END_MS - performance.now()
    times.scrollEnd = left > 1 ? afterTask(() => endScrolling(axis), left) : undefined
    if (times.scrollEnd) return
    store.set({ [SCROLL_AXIS_KEYS[axis].scrolling]: false })
    showBars()
  }

  // The bars -------------------------------------------------------------------------------------------------------------

  function showBars() {
    for (const axis of SCROLL_AXES) showBar(axis)
  }

  // Brings one bar in line with the store and may be called at any time: a wanted bar calls off
  // its waiting hide, and a hide that already waits is not started anew, so repeated calls don't
  // put it off.
  function showBar(axis: ScrollAxis) {
    const keys = SCROLL_AXIS_KEYS[axis]
    const times = axes[axis]
    const state = store.get()
    const { type, scrollHideDelay, hovering } = state
    const wanted = scrollbarVisible(type, {
      overflow: state[keys.overflow],
      hovering,
      scrolling: state[keys.scrolling],
      dragging: state.dragging === axis,
    })
    if (wanted) {
      times.hide?.()
      times.hide = undefined
      store.set({ [keys.visible]: true })
    } else if (state[keys.visible] && !times.hide) {
      const hide = () => {
        times.hide = undefined
        store.set({ [keys.visible]: false })
      }
      // The other types lose their bar at once, as it goes only with the overflow or a change of
      // type.
      const delay = type === 'scroll' || type === 'hover' ? scrollHideDelay : 0
      if (delay > 0) {
        times.hide = afterTask(() => {
          hide()
          // Looks again, in case the bar is wanted by the time the delay is over.
          showBar(axis)
        }, delay)
      } else hide()
    }
  }

  // The end --------------------------------------------------------------------------------------------------------------

  function scrollTo(axis: ScrollAxis, position: number, behavior: ScrollBehavior = 'instant') {
    // Turns the position back into the browser's sign, the reverse of `measure`.
    viewport?.scrollTo(axis === 'y' ? { top: position, behavior } : { left: rtl ? -position : position, behavior })
  }

  // Puts the content at its end if the end is being held. It does nothing while a thumb is
  // dragged, a mouse button or finger is down, or `easeToEnd` is under way; whoever ends one of
  // the latter three calls `update(true)` to catch up or has let go of the end.
  function followEnd({ y }: Metrics) {
    const { stickToEnd, sticking, dragging } = store.get()
    if (!stickToEnd || !sticking || dragging || mouseHeld || touchY !== null || ease) return
    const max = maxScrollOffset(y)
    if (max - y.position < 1) return
    scrollTo('y', max)
    // Read back, because the browser may round or limit what was asked for, and `update` compares
    // with where the content really stands.
    ownPosition = viewport!.scrollTop
  }

  function stopEase() {
    ease?.()
    ease = null
  }

  /** The person wants to read what is above. */
  function releaseEnd() {
    stopEase()
    // At the very top there is nowhere up to go. Without this check, a wheel turned up over
    // content that still fits would give up the end before the content has grown.
    if (store.get().sticking && viewport && viewport.scrollTop > 0) store.set({ sticking: false })
  }

  /** The end may move on while one is on the way to it, which the browser's own smooth scrolling doesn't follow. */
  function easeToEnd() {
    // NaN equals nothing, so the first step can't be mistaken for one that got stuck.
    let before = Number.NaN
    const step = () => {
      const { y } = measure()
      const max = maxScrollOffset(y)
      const left = max - y.position
      // A position that hasn't moved since the last step means that small steps have no effect;
      // the rest is then covered in one jump.
      if (left < 1 || y.position === before) {
        // Must come before `update`, since `followEnd` does nothing while `ease` is set.
        ease = null
        if (left >= 1) scrollTo('y', max)
        update(true)
        return
      }
      before = y.position
      // With 500 left the step is 100, then 80 of the remaining 400, and so on. At least one pixel
      // is asked for, or the last stretch would never be finished.
      scrollTo('y', y.position + Math.max(1, left * EASE))
      ease = afterFrame(step)
    }
    ease = afterFrame(step)
  }

  function scrollToEdge(edge: ScrollEdge, { behavior = 'smooth' }: ScrollToOptions = {}) {
    if (!viewport?.isConnected) return
    const state = store.get()
    const axis = scrollMainAxis(state)
    // At position 0 `measure` can't notice a changed direction, and `scrollTo` needs the right
    // sign.
    readDirection()
    const metrics = measure()
    const smooth = behavior === 'smooth' && !reducedMotionQueryMatches()
    stopEase()
    const toEnd = axis === 'y' && edge === 'end'
    // Held from the start of the way, so that a scroll event halfway finds `sticking` set and,
    // moving down, keeps it.
    if (toEnd && state.stickToEnd) store.set({ sticking: true })
    if (toEnd && smooth) easeToEnd()
    else scrollTo(axis, edge === 'start' ? 0 : maxScrollOffset(metrics[axis]), smooth ? 'smooth' : 'instant')
  }

  // Elements -------------------------------------------------------------------------------------------------------------

  function bindRoot(el: HTMLElement): Cleanup {
    root = el
    registerCssProperties(NESTED_SCROLL_PROPERTIES)
    const hover = (hovering: boolean) => {
      store.set({ hovering })
      showBars()
    }
    // A finger also enters and leaves, but it doesn't hover.
    const ofPointer = (hovering: boolean) => (event: PointerEvent) => {
      if (event.pointerType !== 'touch') hover(hovering)
    }
    const stops = [
      inMicrotask(() => el.isConnected && el.matches(':hover') && hover(true)),
      listen(el, 'pointerenter', ofPointer(true)),
      listen(el, 'pointerleave', ofPointer(false)),
    ]
    return () => {
      for (const stop of stops) stop()
      // A newer root may have been bound before the old one is cleaned up; that one must stay.
      if (root === el) root = null
    }
  }

  /** What the person does inside the viewport: any way up leaves the end. */
  function bindGestures(el: HTMLElement): Cleanup[] {
    const isForInner = (event: Event) => innerScrollerTakesGesture(event.target, el)
    // Following was put off during the touch, so growth from that time is made up for here.
    const endTouch = () => {
      touchY = null
      update(true)
    }
    let letGo: Cleanup | undefined
    const passive = { passive: true }
    return [
      listen(el, 'scroll', schedule, passive),
      listen(
        el,
        'wheel',
        (event) => {
          // Turning down only ends the eased way, so that it doesn't fight the wheel. With Ctrl
          // held the wheel usually zooms, which is no way up.
          if (event.deltaY > 0) stopEase()
          else if (event.deltaY < 0 && !event.ctrlKey && !isForInner(event)) releaseEnd()
        },
        passive,
      ),
      listen(
        el,
        'touchstart',
        ({ touches }) => {
          touchY = touches[0]?.clientY ?? null
          stopEase()
        },
        passive,
      ),
      listen(
        el,
        'touchmove',
        (event) => {
          const y = event.touches[0]?.clientY ?? null
          // A finger that moves down the screen pulls earlier content into view, hence up.
          if (y !== null && touchY !== null && y > touchY && !isForInner(event)) releaseEnd()
          touchY = y
        },
        passive,
      ),
      listen(el, 'touchend', endTouch, passive),
      listen(el, 'touchcancel', endTouch, passive),
      listen(el, 'keydown', (event) => {
        // A key that was already handled, or that an inner scroller will use, says nothing about
        // this viewport.
        if (event.defaultPrevented || isForInner(event)) return
        if (releasesStickToEnd(event.key, event.shiftKey, isEditableTarget(event.target))) releaseEnd()
      }),
      listen(el, 'pointerdown', ({ pointerType, button }) => {
        // Touches have their own listeners above, and only the main button holds the content
        // still.
        if (pointerType === 'touch' || button !== 0) return
        mouseHeld = true
        stopEase()
        letGo?.()
        const release = () => {
          letGo?.()
          mouseHeld = false
          update(true)
        }
        // On the window and in the capture phase, so that a release outside the viewport, or one
        // whose propagation is stopped further in, still arrives. Missing it would leave
        // `mouseHeld` set and the end unfollowed.
        const stops = ['pointerup', 'pointercancel'].map((type) => listen(window, type, release, true))
        letGo = () => {
          for (const stop of stops) stop()
          letGo = undefined
        }
      }),
      () => {
        letGo?.()
        mouseHeld = false
        touchY = null
      },
    ]
  }

  function bindViewport(el: HTMLElement): Cleanup {
    viewport = el
    tabStop = keepTabStop(el, () => store.get().overflowX || store.get().overflowY)
    // Runs after layout and before painting, so grown content is moved to its end before it is
    // seen. The attributes and properties can wait for the frame.
    const resizes = new ResizeObserver(() => {
      readDirection()
      followEnd(measure())
      schedule()
    })
    const observe = () => {
      resizes.disconnect()
      // The viewport's own box stays the same when its content grows, so its children are watched
      // too.
      for (const each of [el, ...el.children]) resizes.observe(each)
    }
    observe()
    // Children that are added or replaced must be observed in their turn.
    const children = new MutationObserver(() => {
      observe()
      update(true)
    })
    children.observe(el, { childList: true })
    const stops = [
      inMicrotask(() => {
        if (viewport !== el) return
        readDirection()
        update(true)
        store.set({ counted: true })
      }),
      ...bindGestures(el),
    ]
    return () => {
      for (const stop of stops) stop()
      resizes.disconnect()
      children.disconnect()
      // If another viewport has taken over, the tab stop, timers and positions belong to it.
      if (viewport !== el) return
      tabStop?.stop()
      tabStop = null
      viewport = null
      stopTimers()
    }
  }

  // Also forgets the positions, so that the next viewport isn't compared with the last one.
  function stopTimers() {
    pending?.()
    pending = null
    stopEase()
    ownPosition = null
    for (const times of Object.values(axes)) {
      times.scrollEnd?.()
      times.hide?.()
      times.scrollEnd = times.hide = undefined
      times.position = null
    }
    // The timers that would have reset these are gone.
    store.set({ scrollingX: false, scrollingY: false })
  }

  const pointer = createScrollbarPointer(ctx, {
    viewport: () => viewport,
    isRtl: () => rtl,
    readDirection,
    measure,
    trackLength: (axis) => axes[axis].track,
    scrollTo,
    stopEase,
    releaseEnd,
    showBars,
  })

  // The size is read when the microtask runs, so a bar removed and added again in one go leaves
  // the right count.
  const countBars = (axis: ScrollAxis) =>
    inMicrotask(() => store.set({ [SCROLL_AXIS_KEYS[axis].scrollbars]: axes[axis].bars.size }))

  function bindScrollbar(el: HTMLElement, axis: ScrollAxis): Cleanup {
    const times = axes[axis]
    times.bars.add(el)
    countBars(axis)
    const resizes = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect
      // The track is the inside without border and padding, the thickness the whole box. Both are
      // kept even without a viewport, for the first `update` to use.
      times.track = axis === 'y' ? height : width
      times.thickness = axis === 'y' ? el.offsetWidth : el.offsetHeight
      if (!viewport) return
      const metrics = measure()
      writeThumbs(axis, metrics[axis])
      writeCorner(metrics)
    })
    resizes.observe(el)
    const unbind = pointer.bindTrack(el, axis)
    return () => {
      unbind()
      resizes.disconnect()
      times.bars.delete(el)
      countBars(axis)
      // What was written must be forgotten together with the properties: if the same element is
      // bound again, `write` would otherwise skip values it believes are still there.
      for (const property of written.get(el)?.keys() ?? []) el.style.removeProperty(property)
      written.delete(el)
    }
  }

  // Options --------------------------------------------------------------------------------------------------------------

  function refresh() {
    // Without a viewport `update` returns early, so the bars are asked separately.
    update(true)
    showBars()
  }

  deriveStateFromOptions(ctx, ['sticking'], (_, state, options) => {
    const { stickToEnd } = scrollAreaOptions(options)
    // Only a changed option resets `sticking`; other option changes leave it as the person's
    // scrolling has made it.
    return stickToEnd === state.stickToEnd ? undefined : { sticking: stickToEnd }
  })

  let destroyed = false
  ctx.onDestroy(() => {
    destroyed = true
    stopTimers()
  })
  ctx.onOptions((options) => {
    const state = store.get()
    const settings = scrollAreaOptions(options)
    const isSame = Object.entries(settings).every(([key, value]) => state[key as keyof typeof settings] === value)
    // A queued microtask can't be called off, so it asks whether the controller still exists.
    if (!isSame) queueMicrotask(() => !destroyed && refresh())
  })

  return {
    bindRoot,
    bindViewport,
    bindScrollbar,
    bindThumb: pointer.bindThumb,
    scrollToEdge,
    refresh,

    /** Looks now. Nothing while there is no viewport. */
    isAt(edge: ScrollEdge): boolean | undefined {
      if (!viewport?.isConnected) return undefined
      // Measured now, because the store may be a frame behind.
      const { atStart, atEnd } = scrollEdges(measure()[scrollMainAxis(store.get())])
      return edge === 'start' ? atStart : atEnd
    },

    /** For a control that is about to go while it has the focus. */
    focusViewport() {
      const el = viewport
      if (!el) return
      // Content that fits leaves the viewport without a `tabindex`, and then it can't take the
      // focus. -1 lets a script focus it without making it a stop for Tab.
      if (!el.hasAttribute('tabindex')) {
        el.setAttribute('tabindex', '-1')
        const leave = () => {
          // By then `keepTabStop` may have set another value, which must stay.
          if (el.getAttribute('tabindex') === '-1') el.removeAttribute('tabindex')
        }
        el.addEventListener('blur', leave, { once: true })
      }
      focusQuietly(el)
    },
  }
}
