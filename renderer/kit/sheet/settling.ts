/** Plays the way of a sheet to where it settles: one animation that needs no script until it has arrived. */
import { linearEasing, settleDuration, springEasing, springMotion } from './spring.ts'
import { prefersReducedMotion } from '#renderer/kit/styled/motion.ts'
import { CLOSED } from './driver.ts'
import { PHYSICS } from './physics.ts'
import type { Settling } from './reduceSheet.ts'

export interface Playing {
  animation: Animation
  duration: number
  /** By the time since it began. */
  extentAt(time: number): number
}

const FADE_MS = 150
const STEP_MS = 200
const CALM_EASING = 'cubic-bezier(0.33, 1, 0.68, 1)'
const SAMPLE_MS = 1000 / 60

/** Nothing travels: it appears and goes in its place, and takes another height at a steady pace. */
function calmWay(from: number, to: number, fades: boolean) {
  const duration = fades ? FADE_MS : STEP_MS
  const done = (time: number) => 1 - (1 - Math.min(1, time / duration)) ** 3
  return { duration, easing: CALM_EASING, extentAt: (time: number) => from + (to - from) * done(time) }
}

function springyWay({ from, to, velocity, damping }: Settling) {
  const spring = springMotion(PHYSICS.response, damping, from - to, velocity)
  const duration = settleDuration(spring)
  const easing = springEasing(spring, from, to, duration)
  return { duration, easing, extentAt: (time: number) => to + spring.position(time) }
}

/** `translateAt`: how the sheet is drawn there while its style has it at `to`. Null: there is no way to go. */
export function playSettling(
  sheet: HTMLElement,
  way: Settling,
  translateAt: (extent: number) => string,
): Playing | null {
  const { from, to, velocity } = way
  if (Math.abs(to - from) < 0.5 && velocity === 0) return null
  const calm = prefersReducedMotion()
  const fades = calm && (from === CLOSED || to === CLOSED)
  const { duration, easing, extentAt } = calm ? calmWay(from, to, fades) : springyWay(way)
  if (!duration) return null

  const timing = { duration, easing, fill: 'both' } as const
  const play = (): Animation => {
    if (fades) {
      const translate = translateAt(Math.max(from, to))
      return sheet.animate({ opacity: from === CLOSED ? [0, 1] : [1, 0], translate: [translate, translate] }, timing)
    }
    if (Math.abs(to - from) >= 1) return sheet.animate({ translate: [translateAt(from), translateAt(to)] }, timing)
    // It comes back to where it is: an easing between two ends knows no such way.
    const times = Array.from({ length: Math.ceil(duration / SAMPLE_MS) + 1 }, (_, at) =>
      Math.min(duration, at * SAMPLE_MS),
    )
    return sheet.animate(
      { translate: times.map((time) => translateAt(extentAt(time))) },
      { ...timing, easing: 'linear' },
    )
  }
  return { animation: play(), duration, extentAt }
}

/** The values of one thing along a way, as an easing from 0 to 1. */
export function easingAlong(steps: number, valueAt: (fraction: number) => number): string {
  return linearEasing(Array.from({ length: steps }, (_, at) => valueAt(at / (steps - 1))))
}
