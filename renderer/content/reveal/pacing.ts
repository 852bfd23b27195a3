/**
 * Text arrives in bursts, and is shown at a steady pace: each burst is spread over the time that usually passes until the
 * next one. So the text flows without a break, and is never further behind than one burst. Lengths are UTF-16 units, rates
 * are units per millisecond.
 */
import { createStore } from 'zustand/vanilla'
import { hasGrownFrom } from '#renderer/content/markdown/lines.ts'
import { DesignTokens } from '#renderer/kit/styled/designTokens.ts'
import { advanceGraphemes, graphemeBoundaryAtOrAfter, graphemeCount } from './graphemes.ts'

const { reveal_first_ms, reveal_lag_ms, instant_graphemes, max_pending_bytes } = DesignTokens.stream

/** Slower than this, a single word would come by the letter. */
const SLOWEST_RATE = 0.5
/** What arrives is drawn at once, as far as one frame takes it. */
const FRAME_MS = 16
/** Faster than this, text comes by the line and no eye follows it: every other frame is then left to the person's keys. */
const FLOOD_RATE = 1.5
const FLOOD_STEP_MS = 24
/** A burst is none: it must have come without a break for so long. */
const FLOOD_AFTER_MS = 150

export interface Revealed {
  text: string
  /** It is the text before, and more. */
  monotonic: boolean
}

export interface Frames {
  now(): number
  request(step: (time: number) => void): number
  cancel(frame: number): void
}

const displayFrames: Frames = {
  now: () => performance.now(),
  request: (step) => requestAnimationFrame(step),
  cancel: (frame) => cancelAnimationFrame(frame),
}

/** `usualGap` is the time between bursts, that of the latest counting most. */
const noArrivals = { lastArrival: null as number | null, usualGap: reveal_first_ms, unbrokenMs: 0 }
/** `carry` is budget left over from the frame before. */
const atRest = { lastFrame: 0, carry: 0, rate: 0 }

export function createStreamReveal(first: string, frames = displayFrames) {
  const output = createStore<Revealed>(() => ({ text: first, monotonic: false }))
  const pace = { ...noArrivals, ...atRest }
  let target = first
  let frame: number | null = null

  const shown = () => output.getState().text.length
  const isFlooding = () => pace.rate > FLOOD_RATE && pace.unbrokenMs > FLOOD_AFTER_MS

  function showUpTo(end: number) {
    if (end > shown()) output.setState({ text: target.slice(0, end), monotonic: true })
  }

  function stop() {
    if (frame !== null) frames.cancel(frame)
    frame = null
  }

  function rest() {
    stop()
    Object.assign(pace, atRest)
  }

  function showAtOnce(text: string) {
    rest()
    target = text
    Object.assign(pace, noArrivals)
    output.setState({ text, monotonic: false })
  }

  function noteArrival(now: number) {
    if (pace.lastArrival !== null) {
      const gap = Math.min(now - pace.lastArrival, reveal_lag_ms)
      pace.usualGap += (gap - pace.usualGap) / 4
      pace.unbrokenMs = gap < 3 * FLOOD_STEP_MS ? pace.unbrokenMs + gap : 0
    }
    pace.lastArrival = now
  }

  /** `text` is all that has arrived so far. */
  function follow(text: string) {
    if (!hasGrownFrom(text, target)) return showAtOnce(text)
    const now = frames.now()
    const added = text.slice(target.length)
    const hadCaughtUp = shown() === target.length
    target = text

    const isFirst = hadCaughtUp && pace.lastArrival === null
    if (added) noteArrival(now)
    // The last burst may have ended in the middle of a grapheme.
    if (added && hadCaughtUp) showUpTo(graphemeBoundaryAtOrAfter(text, shown()))
    const isTooMuch = text.length - shown() > max_pending_bytes
    if (isTooMuch || (isFirst && graphemeCount(added) <= instant_graphemes)) showUpTo(text.length)

    const pending = text.length - shown()
    if (pending === 0) return rest()
    if (added) pace.rate = Math.max(pending / pace.usualGap, SLOWEST_RATE)
    if (frame !== null) return
    const isFlood = isFlooding()
    pace.lastFrame ||= isFlood ? now : now - FRAME_MS
    if (isFlood) frame = frames.request(step)
    else step(now)
  }

  function step(time: number) {
    const from = shown()
    if (isFlooding() && time - pace.lastFrame < FLOOD_STEP_MS) {
      frame = frames.request(step)
      return
    }
    pace.carry += pace.rate * Math.max(0, time - pace.lastFrame)
    pace.lastFrame = time

    const end = advanceGraphemes(target, from, Math.floor(pace.carry))
    pace.carry -= end - from
    frame = null
    if (end < target.length) frame = frames.request(step)
    else rest()
    showUpTo(end)
  }

  return { output, follow, showAtOnce, stop }
}
