/** Moves a sheet by its style: for a mouse, and for screens that have both. */
import { afterFrame } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { prefersReducedMotion } from '#renderer/kit/styled/motion.ts'
import { CLOSED, type DriverNeeds, type SheetDriver } from './driver.ts'
import { watchHand } from './handInput.ts'
import {
  nearestSnapPoint,
  reduceSheet,
  type SheetEffect,
  type SheetEvent,
  type SheetState,
  type Settling,
} from './reduceSheet.ts'
import { type Playing, playSettling } from './settling.ts'

/** What a list keeps of its speed in each ms, and when it has stopped. */
const COASTING_RATE = 0.998
const COASTED = 0.01

/** Far ahead: an opening sheet waits at its first place until its content has been drawn. */
const HELD_MS = 1000

/**
 * Events go through `send` to `reduceSheet`, which answers with the next state and its effects;
 * `apply` carries those out. Moves and scrolls are written once a frame, while a settling plays as
 * an animation over a style that already stands at its end.
 */
export function PointerDriver(needs: DriverNeeds): SheetDriver {
  const { sheet, config, size } = needs
  let state: SheetState = { phase: 'idle', extent: 0, index: -1 }
  // The extent last written to the style. During a motion that is its end, not what is seen.
  let drawn = CLOSED
  let playing: Playing | null = null
  // Null while it can be held. After 'swipe', `snapTo` can still bring it back; after 'close' it
  // no longer does.
  let leaving: 'close' | 'swipe' | null = null
  let target: string | null = null
  /** Another layout waits until nobody holds it. */
  let isOutdated = false

  const idAt = (index: number) => config().snapPoints[index]?.id ?? null
  // With a size of 600, an extent of 400 gives `0 200px`, and `CLOSED` gives `0 720px`.
  const translateAt = (extent: number) => `0 ${Math.round((size() - extent) * 100) / 100}px`

  function draw(extent: number) {
    drawn = extent
    sheet.style.translate = translateAt(extent)
  }

  function stopPlaying() {
    playing?.animation.cancel()
    playing = null
  }

  // Frames ---------------------------------------------------------------------------------------------------------------

  let stopFrame: Cleanup | undefined
  // Of several moves in one frame the last counts, while scroll deltas add up.
  let nextExtent: number | null = null
  let nextScroll = 0
  let coasting: { velocity: number; since: number; gone: number } | null = null

  const requestFrame = () => {
    stopFrame ??= afterFrame(() => {
      // Cleared first, so that `coast` can ask for the next frame.
      stopFrame = undefined
      const area = hand.area()
      if (area && nextScroll) area.scrollTop += nextScroll
      nextScroll = 0
      if (area && coasting) coast(area, coasting)
      if (nextExtent === null) return
      draw(nextExtent)
      needs.onFrame(nextExtent)
      nextExtent = null
    })
  }

  // The way is reckoned from the start of the fling and `gone` taken off, so late frames lose
  // nothing. From 1 px a ms, 100 ms leave a speed of about 0.82 and a way of about 91 px; it ends
  // after some 2300 ms, at about 495 px.
  function coast(area: HTMLElement, { velocity, since, gone }: NonNullable<typeof coasting>) {
    const left = COASTING_RATE ** Math.max(0, performance.now() - since)
    const way = (velocity * (left - 1)) / Math.log(COASTING_RATE)
    area.scrollTop += way - gone
    coasting = Math.abs(velocity * left) < COASTED ? null : { velocity, since, gone: way }
    if (coasting) requestFrame()
  }

  // What the rules ask for -------------------------------------------------------------------------------------------------

  function send(event: SheetEvent, cause?: Event) {
    if (event.type === 'down') coasting = null
    const [next, ...effects] = reduceSheet(state, event, config())
    // Replaced before the effects, since one of them may send again: a settling without an
    // animation comes to rest at once.
    state = next
    for (const effect of effects) apply(effect, 'time' in event ? event.time : performance.now(), cause)
    if (isOutdated && state.phase === 'idle') relayout(false)
  }

  function apply(effect: SheetEffect, time: number, cause: Event | undefined) {
    switch (effect.type) {
      case 'move':
        // A hand has caught it on its way. The style stands at the end of that motion, so if the
        // drawing waited for a frame, the sheet would jump there first.
        if (playing) {
          stopPlaying()
          draw(effect.extent)
          needs.onFrame(effect.extent)
          return
        }
        nextExtent = effect.extent
        return requestFrame()
      case 'settle':
        return settle(effect, time)
      case 'scroll':
        nextScroll += effect.delta
        return requestFrame()
      case 'fling-scroll':
        coasting = { velocity: effect.velocity, since: time, gone: 0 }
        return requestFrame()
      case 'snap':
        target = effect.id
        return needs.onSnap(effect.id, effect.reason)
      case 'dismiss':
        // Set before the owner hears of it, so that a `close` called from there doesn't start a
        // second motion.
        leaving = 'swipe'
        return needs.onDismiss(cause)
      case 'attempt-dismiss':
        return needs.onDismissAttempt(cause)
    }
  }

  function settle(way: Settling, startTime: number) {
    stopPlaying()
    nextExtent = null
    const [from, to] = [way.from, way.to].map((extent) => (extent <= 0 ? CLOSED : extent)) as [number, number]
    // The style is at the end already: when the animation is over, nothing has to be written.
    draw(to)
    const mine = playSettling(sheet, { ...way, from, to }, translateAt)
    playing = mine
    if (!mine) return rest()
    const { animation, extentAt, duration } = mine
    // It counts from the time of the event, not of this call. For an opening that lies a second
    // ahead, until `startAnew` sets it right.
    animation.startTime = startTime
    // Cancelling rejects `finished`, hence the empty handler; a motion that another has replaced
    // must not report a rest.
    animation.finished.then(
      () => playing === mine && rest(),
      () => {},
    )
    needs.onMotion({ type: 'settle', extentAt, startTime, duration })
  }

  function rest() {
    stopPlaying()
    send({ type: 'settled' })
    // A layout that was waiting may have set it moving again.
    if (state.phase !== 'idle') return
    target = idAt(state.index)
    if (target === null) leaving = null
    needs.onRest(target)
  }

  function restAt(index: number) {
    const { extent } = config().snapPoints[index]!
    stopPlaying()
    state = { phase: 'idle', extent, index }
    target = idAt(index)
    draw(extent)
    needs.onRest(target)
  }

  const hand = watchHand({ sheet, config, state: () => state, canBeHeld: () => leaving === null, send })

  /** It begins with the second frame, for real. */
  function startAnew(mine: Playing | null) {
    afterFrame(() =>
      afterFrame(() => {
        if (playing !== mine || !mine || state.phase !== 'settling') return
        const startTime = Number(sheet.ownerDocument.timeline.currentTime ?? performance.now())
        mine.animation.startTime = startTime
        // The rules and the animation have to count from the same start. Whoever follows the sheet
        // was given the one far ahead, and is told anew.
        state = { ...state, startTime }
        needs.onMotionStart(startTime)
      }),
    )
  }

  function relayout(atOnce: boolean, kept?: string) {
    const { snapPoints } = config()
    const isHeld = state.phase === 'dragging' || state.phase === 'pending'
    isOutdated = isHeld
    // The translate depends on the size, so it is written again even where nothing else may
    // change: at an extent of 400, a sheet that grows from 600 to 700 goes from 200px to 300px.
    if (leaving !== null || target === null || isHeld) return draw(drawn)
    const find = (wanted: string | null | undefined) => snapPoints.findIndex((point) => point.id === wanted)
    // The point it had, then the one kept for it, then the nearest; `findIndex` gives -1 for an id
    // that is gone.
    const index = [find(target), find(kept), nearestSnapPoint(config(), drawn)].find((at) => at >= 0)!
    const point = snapPoints[index]!
    const isNew = point.id !== target
    if (atOnce || (state.phase === 'idle' && Math.abs(point.extent - drawn) < 0.5)) {
      restAt(index)
      if (isNew) needs.onSnap(point.id, 'content-resize')
      return
    }
    // The motion has to begin at the height that is drawn, and the index is looked up again in the
    // new list of points.
    if (state.phase === 'idle') state = { phase: 'idle', extent: drawn, index: find(target) }
    send({ type: 'snap-to', time: performance.now(), id: point.id, reason: 'content-resize' })
  }

  return {
    open(id, animate) {
      leaving = null
      if (!animate) return restAt(config().snapPoints.findIndex((point) => point.id === id))
      stopPlaying()
      state = { phase: 'idle', extent: 0, index: -1 }
      draw(CLOSED)
      send({ type: 'snap-to', time: performance.now() + HELD_MS, id, reason: 'imperative' })
      startAnew(playing)
    },
    close() {
      // A sheet that a hand has closed is on its way already.
      const isLeaving = leaving !== null
      leaving = 'close'
      if (!isLeaving) send({ type: 'close', time: performance.now() })
    },
    snapTo(id, reason) {
      if (leaving === 'close') return
      leaving = null
      send({ type: 'snap-to', time: performance.now(), id, reason })
    },
    nudge() {
      if (leaving === null && !prefersReducedMotion()) send({ type: 'nudge', time: performance.now() })
    },
    relayout,
    // Null as soon as it starts to leave, though the variable keeps its id until the sheet has
    // come to rest.
    target: () => (leaving === null ? target : null),
    isMoving: () => state.phase !== 'idle',
    destroy() {
      hand.stop()
      stopFrame?.()
      stopPlaying()
      sheet.style.removeProperty('translate')
    },
  }
}
