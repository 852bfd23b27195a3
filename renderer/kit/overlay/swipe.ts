/** Swiping something away: it follows the finger in the directions that lead somewhere, and resists in the others. */
import type { DragArbiter } from './dragArbiter.ts'

export type SwipeDirection = 'up' | 'down' | 'left' | 'right'
export type SwipeAxis = 'x' | 'y'

interface Offset {
  x: number
  y: number
}

const SLOP = 8

const leads = {
  up: ({ y }: Offset) => -y,
  down: ({ y }: Offset) => y,
  left: ({ x }: Offset) => -x,
  right: ({ x }: Offset) => x,
} satisfies Record<SwipeDirection, (offset: Offset) => number>

const axisOf = (direction: SwipeDirection): SwipeAxis => (direction === 'up' || direction === 'down' ? 'y' : 'x')

const rubberBand = (distance: number) => Math.sign(distance) * 4 * Math.log(1 + Math.abs(distance) / 4)

/** The way that the finger takes; null when nothing lies there, nothing yet while it has hardly moved. */
export function swipeAxis(dx: number, dy: number, directions: readonly SwipeDirection[]): SwipeAxis | null | undefined {
  if (Math.hypot(dx, dy) < SLOP) return undefined
  const axis = Math.abs(dx) > Math.abs(dy) ? 'x' : 'y'
  return directions.some((direction) => axisOf(direction) === axis) ? axis : null
}

/** Where the thing is shown. */
export function swipeOffset(dx: number, dy: number, axis: SwipeAxis, directions: readonly SwipeDirection[]): Offset {
  const moved = { x: axis === 'x' ? dx : 0, y: axis === 'y' ? dy : 0 }
  const allowed = directions.some((direction) => axisOf(direction) === axis && leads[direction](moved) > 0)
  return allowed ? moved : { x: rubberBand(moved.x), y: rubberBand(moved.y) }
}

export interface SwipeEnd extends Offset {
  velocityX: number
  velocityY: number
  directions: readonly SwipeDirection[]
  threshold?: number
  flick?: number
}

/** Far enough, or a little way quickly. Velocity in px per ms. */
export function swipeDirection(end: SwipeEnd): SwipeDirection | null {
  const { velocityX, velocityY, directions, threshold = 40, flick = 0.3 } = end
  const velocity = { x: velocityX, y: velocityY }
  const reaches = (direction: SwipeDirection) => {
    const distance = leads[direction](end)
    return distance >= threshold || (distance > SLOP && leads[direction](velocity) >= flick)
  }
  return directions.find(reaches) ?? null
}

export interface SwipeHandlers {
  onStart?(axis: SwipeAxis): void
  onMove?(offset: Offset): void
  onEnd?(direction: SwipeDirection | null, event: PointerEvent): void
}

/** To be called for a press that the arbiter accepts. */
export function startSwipe(
  arbiter: DragArbiter,
  el: HTMLElement,
  pressed: PointerEvent,
  directions: readonly SwipeDirection[],
  { onStart, onMove, onEnd }: SwipeHandlers,
): void {
  let axis: SwipeAxis | null | undefined
  const sampleOf = ({ clientX: x, clientY: y, timeStamp: time }: PointerEvent) => ({ x, y, time })
  let samples = [sampleOf(pressed)]
  const movedTo = ({ clientX, clientY }: PointerEvent) =>
    [clientX - pressed.clientX, clientY - pressed.clientY] as const

  arbiter.startOnMove(el, pressed, {
    pick(event) {
      axis = swipeAxis(...movedTo(event), directions)
      if (axis === undefined) return
      if (axis) onStart?.(axis)
      return axis !== null
    },
    onMove({ event }) {
      samples = [samples.at(-1)!, sampleOf(event)]
      onMove?.(swipeOffset(...movedTo(event), axis!, directions))
    },
    onEnd(event, cancelled) {
      if (cancelled) return onEnd?.(null, event)
      const [x, y] = movedTo(event)
      const [before, last] = [samples[0]!, samples.at(-1)!]
      const time = Math.max(1, last.time - before.time)
      const end = {
        x: axis === 'x' ? x : 0,
        y: axis === 'y' ? y : 0,
        velocityX: (last.x - before.x) / time,
        velocityY: (last.y - before.y) / time,
      }
      onEnd?.(swipeDirection({ ...end, directions }), event)
    },
  })
}

/** Does a step, and again and again for as long as it answers true: a scroll bar held beside its thumb. */
export function repeatWhileHeld(step: () => boolean, { delay = 400, interval = 60 } = {}): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const run = (wait: number) => {
    if (step()) timer = setTimeout(run, wait, interval)
  }
  run(delay)
  return () => clearTimeout(timer)
}
