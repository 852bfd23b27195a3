/**
 * Moves a sheet by the browser's own scrolling: on a touch screen nothing follows a finger better. The host becomes a
 * scroller as high as the window, with the sheet below its edge, and snaps where the sheet is to rest.
 */
import { listen } from '#renderer/kit/core/page/dom.ts'
import { afterFrame } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { prefersReducedMotion } from '#renderer/kit/styled/motion.ts'
import { CLOSED, type DriverNeeds, type SheetDriver, styleTemporarily } from './driver.ts'
import { PHYSICS } from './physics.ts'
import { nearestSnapPoint, type SnapReason } from './reduceSheet.ts'
import { scrollsByItself } from './scrollAreas.ts'
import { type Playing, playSettling } from './settling.ts'

/** How far a sheet can be pulled beyond its end. */
const BEYOND = 24
const NUDGE = 20
/** Pulled this far beyond its start, a sheet that must stay was meant to go. */
const PULLED = 2

const HOST_STYLE = {
  display: 'block',
  'overflow-x': 'hidden',
  'overflow-y': 'scroll',
  'scroll-snap-type': 'y mandatory',
  'scrollbar-width': 'none',
  'overscroll-behavior': 'contain',
  'pointer-events': 'auto',
}

interface ScrollTimelineConstructor {
  new (options: { source: Element; axis: 'block' }): AnimationTimeline
}

export function ScrollSnapDriver(needs: DriverNeeds): SheetDriver {
  const { sheet, host, config, container } = needs
  const { ScrollTimeline } = window as unknown as { ScrollTimeline: ScrollTimelineConstructor }
  const undoStyles = [
    styleTemporarily(host, HOST_STYLE),
    styleTemporarily(sheet, { position: 'absolute', left: '0', right: '0' }),
  ]

  /** How far the sheet is out where nothing is scrolled. */
  let base = 0
  let playing: Playing | null = null
  let leaving: 'close' | 'swipe' | null = null
  let target: string | null = null
  let isTouched = false
  /** What the scrolling came to rest at while the finger was still there. */
  let endedMeanwhile = false
  /** How far it was scrolled when the finger came. */
  let touchedAt = 0
  /** Another layout waits until the finger has gone. */
  let isOutdated = false

  const points = () => config().snapPoints
  const pointOf = (id: string | null | undefined) => points().find((point) => point.id === id)
  const largest = () => points().at(-1)!.extent
  const shownExtent = () => Math.min(host.scrollTop + base, largest())
  const extentNow = () =>
    playing ? playing.extentAt(Math.max(0, Number(playing.animation.currentTime ?? 0))) : shownExtent()

  // Where it can rest ------------------------------------------------------------------------------------------------------

  let markers: HTMLElement[] = []
  /** Where a finger has caught it: without a place to rest, it would snap away beneath the finger. */
  let caught: HTMLElement | null = null

  function mark(top: number, align: 'start' | 'none') {
    const marker = host.ownerDocument.createElement('div')
    marker.setAttribute('aria-hidden', 'true')
    Object.assign(marker.style, {
      ...{ position: 'absolute', left: '0', width: '1px', height: '1px' },
      ...{ top: `${top}px`, scrollSnapAlign: align, pointerEvents: 'none' },
    })
    host.append(marker)
    return marker
  }

  function letLoose() {
    caught?.remove()
    caught = null
  }

  function layOut() {
    base = config().dismissible ? 0 : points()[0]!.extent
    sheet.style.top = `${container() - base}px`
    for (const marker of markers) marker.remove()
    const places = points().map(({ extent }) => extent - base)
    if (config().dismissible) places.unshift(0)
    markers = places.map((top) => mark(top, 'start'))
    markers.push(mark(largest() + BEYOND - base + host.clientHeight - 1, 'none'))
    followLists()
  }

  /** Its lists hand the finger on at their ends, and scroll only while the sheet has nowhere left to go. */
  let undoLists: Cleanup[] = []
  function followLists(isLargest = false) {
    for (const undo of undoLists) undo()
    undoLists = [sheet, ...sheet.querySelectorAll<HTMLElement>('*')].filter(scrollsByItself).map((list) => {
      const styles = { 'overscroll-behavior': 'auto', ...(isLargest ? {} : { 'overflow-y': 'hidden' }) }
      return styleTemporarily(list, styles)
    })
  }

  // Moving -----------------------------------------------------------------------------------------------------------------

  function stopPlaying() {
    playing?.animation.cancel()
    playing = null
  }

  function followScrolling() {
    const range = largest() + BEYOND - base
    const end = largest()
    const start = base
    needs.onMotion({
      type: 'timeline',
      timeline: new ScrollTimeline({ source: host, axis: 'block' }),
      extentAt: (fraction) => Math.min(end, fraction * range + start),
    })
  }

  function restAt(id: string) {
    const { extent } = pointOf(id)!
    letLoose()
    target = id
    host.scrollTop = extent - base
    followLists(extent === largest())
    needs.onRest(id)
    followScrolling()
  }

  function animate(from: number, to: number, done: () => void) {
    stopPlaying()
    letLoose()
    const scrolled = Math.max(base, to)
    host.scrollTop = scrolled - base
    const way = { from, to, velocity: 0, damping: PHYSICS.damping }
    const mine = playSettling(sheet, way, (extent) => `0 ${Math.round((scrolled - extent) * 100) / 100}px`)
    playing = mine
    if (!mine) return done()
    const startTime = Number(host.ownerDocument.timeline.currentTime ?? performance.now())
    mine.animation.startTime = startTime
    needs.onMotion({ type: 'settle', extentAt: mine.extentAt, startTime, duration: mine.duration })
    mine.animation.finished.then(
      () => {
        if (playing !== mine) return
        // Its place is scrolled to by now. A closed one is held below the window until it is taken away.
        if (to > CLOSED) stopPlaying()
        done()
      },
      () => {},
    )
  }

  function goTo(id: string, reason: SnapReason) {
    const point = pointOf(id)
    if (!point || leaving === 'close') return
    leaving = null
    const isNew = target !== id
    target = id
    if (isNew) needs.onSnap(id, reason)
    animate(extentNow(), point.extent, () => restAt(id))
  }

  // The finger -------------------------------------------------------------------------------------------------------------

  let stopHearing: Cleanup = () => {}

  function touched({ target }: TouchEvent) {
    isTouched = true
    // What leaves the page while it is touched hears of the end alone.
    stopHearing()
    const ends = (['touchend', 'touchcancel'] as const).map((type) => listen(target!, type, released, passive))
    stopHearing = () => {
      for (const end of ends) end()
    }
    endedMeanwhile = false
    touchedAt = host.scrollTop
    if (!playing || leaving !== null) return
    const offset = Math.max(0, extentNow() - base)
    stopPlaying()
    caught = mark(offset, 'start')
    host.scrollTop = offset
    needs.onFrame(offset + base)
    followScrolling()
  }

  function released() {
    stopHearing()
    isTouched = false
    if (caught) {
      const { id } = points()[nearestSnapPoint(config(), extentNow())]!
      return goTo(id, 'swipe')
    }
    if (!config().dismissible && host.scrollTop < -PULLED) needs.onDismissAttempt()
    if (endedMeanwhile) scrollEnded()
    else if (isOutdated && host.scrollTop === touchedAt) relayout()
  }

  function scrolled() {
    // It goes with the finger now.
    if (caught && isTouched && Math.abs(host.scrollTop - Number.parseFloat(caught.style.top)) > 1) letLoose()
  }

  function scrollEnded() {
    if (isTouched) {
      endedMeanwhile = true
      return
    }
    if (playing || leaving !== null || target === null) return
    const extent = shownExtent()
    if (extent < 1 && config().dismissible) return
    const { id } = points()[nearestSnapPoint(config(), extent)]!
    const isNew = id !== target
    restAt(id)
    if (isNew) needs.onSnap(id, 'swipe')
    if (isOutdated) relayout()
  }

  function relayout(kept?: string) {
    isOutdated = isTouched
    if (leaving !== null || isTouched) return
    const point = pointOf(target) ?? pointOf(kept) ?? points()[nearestSnapPoint(config(), extentNow())]!
    const isNew = point.id !== target
    stopPlaying()
    layOut()
    restAt(point.id)
    if (isNew) needs.onSnap(point.id, 'content-resize')
  }

  const passive = { passive: true }
  const stops = [
    listen(host, 'scroll', scrolled, passive),
    listen(host, 'scrollend', scrollEnded),
    listen(host, 'touchstart', touched, passive),
  ]

  /** Scrolled out of the window, it is closed. */
  const watcher = new IntersectionObserver(
    ([seen]) => {
      if (seen?.isIntersecting || playing || leaving !== null || target === null || !config().dismissible) return
      leaving = 'swipe'
      target = null
      needs.onFrame(CLOSED)
      needs.onDismiss()
    },
    { root: host, rootMargin: '0px 0px -1px 0px' },
  )
  watcher.observe(sheet)

  return {
    open(id, isAnimated) {
      leaving = null
      target = id
      layOut()
      const { extent } = pointOf(id)!
      if (!isAnimated) return restAt(id)
      animate(CLOSED, extent, () => restAt(id))
      const mine = playing
      if (!mine) return
      // It waits below the window until its content has been drawn.
      mine.animation.pause()
      afterFrame(() =>
        afterFrame(() => {
          if (playing !== mine) return
          const startTime = Number(host.ownerDocument.timeline.currentTime ?? performance.now())
          mine.animation.startTime = startTime
          needs.onMotionStart(startTime)
        }),
      )
    },
    close() {
      const isLeaving = leaving !== null
      const from = extentNow()
      leaving = 'close'
      target = null
      if (!isLeaving) animate(from, CLOSED, () => needs.onRest(null))
    },
    snapTo: goTo,
    nudge() {
      const point = pointOf(target)
      if (!point || leaving !== null || prefersReducedMotion()) return
      animate(point.extent - NUDGE, point.extent, () => restAt(point.id))
    },
    relayout: (_, id) => relayout(id),
    target: () => target,
    isMoving: () => playing !== null || isTouched,
    destroy() {
      stopPlaying()
      letLoose()
      watcher.disconnect()
      stopHearing()
      for (const stop of stops) stop()
      for (const marker of markers) marker.remove()
      for (const undo of [...undoLists, ...undoStyles]) undo()
      sheet.style.removeProperty('top')
    },
  }
}
