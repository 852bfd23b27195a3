/**
 * Text arrives in bursts, and is shown at a steady pace: as fast as it has lately arrived, and never so slowly that what
 * waits would take more than half a second. Lengths are UTF-16 units, rates are units per millisecond.
 */
import { createStore } from 'zustand/vanilla'
import { hasGrownFrom } from '#renderer/content/markdown/lines.ts'
import { DesignTokens } from '#renderer/kit/styled/designTokens.ts'
import { advanceGraphemes, graphemeBoundaryAtOrAfter, graphemeCount } from './graphemes.ts'

const { reveal_first_ms, reveal_lag_ms, rate_window_ms, instant_graphemes, max_pending_bytes } = DesignTokens.stream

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

/** What has arrived and over which time, both fading with age. */
const noArrivals = { lastArrival: null as number | null, arrivalUnits: 0, arrivalMs: 0, unbrokenMs: 0 }
/** `carry` is budget left over from the frame before; `firstRate` shows the text that waited first in good time. */
const atRest = { lastFrame: 0, carry: 0, firstRate: 0 }

export function createStreamReveal(first: string, frames = displayFrames) {
  const output = createStore<Revealed>(() => ({ text: first, monotonic: false }))
  const pace = { ...noArrivals, ...atRest }
  let target = first
  let frame: number | null = null

  const shown = () => output.getState().text.length

  function showUpTo(end: number) {
    if (end > shown()) output.setState({ text: target.slice(0, end), monotonic: true })
  }

  function stop() {
    if (frame !== null) frames.cancel(frame)
    frame = null
  }

  function showAtOnce(text: string) {
    stop()
    target = text
    Object.assign(pace, noArrivals, atRest)
    output.setState({ text, monotonic: false })
  }

  function noteArrival(units: number, now: number) {
    if (pace.lastArrival !== null) {
      const gap = Math.min(now - pace.lastArrival, reveal_lag_ms)
      const decay = Math.exp(-gap / rate_window_ms)
      pace.arrivalUnits = pace.arrivalUnits * decay + units
      pace.arrivalMs = pace.arrivalMs * decay + gap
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

    if (added) noteArrival(added.length, now)
    // The last burst may have ended in the middle of a grapheme.
    if (added && hadCaughtUp) showUpTo(graphemeBoundaryAtOrAfter(text, shown()))
    const isTooMuch = text.length - shown() > max_pending_bytes
    const isFirst = hadCaughtUp && pace.firstRate === 0 && pace.arrivalMs === 0
    if (isTooMuch || (isFirst && graphemeCount(added) <= instant_graphemes)) showUpTo(text.length)

    const pending = text.length - shown()
    if (pending === 0) return stop()
    pace.firstRate ||= pending / reveal_first_ms
    pace.lastFrame ||= now
    frame ??= frames.request(step)
  }

  function step(time: number) {
    const from = shown()
    const arrivalRate = pace.arrivalMs > 0 ? pace.arrivalUnits / pace.arrivalMs : 0
    const isFlooding = arrivalRate > FLOOD_RATE && pace.unbrokenMs > FLOOD_AFTER_MS
    if (isFlooding && time - pace.lastFrame < FLOOD_STEP_MS) {
      frame = frames.request(step)
      return
    }
    const rate = Math.max(arrivalRate, pace.firstRate, (target.length - from) / reveal_lag_ms)
    pace.carry += rate * Math.max(0, time - pace.lastFrame)
    pace.lastFrame = time

    const end = advanceGraphemes(target, from, Math.floor(pace.carry))
    pace.carry -= end - from
    frame = end < target.length ? frames.request(step) : null
    if (frame === null) Object.assign(pace, atRest)
    showUpTo(end)
  }

  return { output, follow, showAtOnce, stop }
}
