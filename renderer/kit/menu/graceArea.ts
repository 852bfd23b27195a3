/** Lets the pointer cross other entries on its way to an open submenu: it stays open while the pointer makes for it. */
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

export interface Point {
  x: number
  y: number
}

export interface HasPlace {
  getBoundingClientRect(): Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>
}

/** Room beside the submenu's corners. */
const MARGIN = 8
/** A hand doesn't keep an exact line. */
const WOBBLE = 1

const turn = (a: Point, b: Point, p: Point) => (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x)

/** Also on its edges. */
export function pointInTriangle(point: Point, a: Point, b: Point, c: Point): boolean {
  const turns = [turn(a, b, point), turn(b, c, point), turn(c, a, point)]
  return !(turns.some((each) => each < 0) && turns.some((each) => each > 0))
}

interface Way {
  start: Point
  previous: Point
  to: HasPlace
  axis: 'x' | 'y'
}

/** The edge that the pointer will come to, as its place along the axis and its two ends. */
function nearEdge({ start, to, axis }: Way) {
  const { left, top, right, bottom } = to.getBoundingClientRect()
  if (axis === 'x') {
    const x = left >= start.x ? left : right
    return { at: x, ends: [top - MARGIN, bottom + MARGIN].map((y) => ({ x, y })) as [Point, Point] }
  }
  const y = top >= start.y ? top : bottom
  return { at: y, ends: [left - MARGIN, right + MARGIN].map((x) => ({ x, y })) as [Point, Point] }
}

export type PointerGraceArea = ReturnType<typeof createPointerGraceArea>

/** `restTimeout`: a pointer that rests for so long, in ms, is where it wants to be. */
export function createPointerGraceArea({ restTimeout = 300 } = {}) {
  let way: Way | null = null
  let stopResting: Cleanup | undefined

  const stop = () => {
    stopResting?.()
    way = null
  }

  return {
    stop,
    active: () => way !== null,
    start(point: Point, to: HasPlace, axis: 'x' | 'y' = 'x') {
      stop()
      way = { start: point, previous: point, to, axis }
    },
    /** Whether the pointer is still on its way. `onRest` is called if it comes no further. */
    contains(point: Point, onRest: () => void): boolean {
      if (!way) return false
      const { start, previous, axis } = way
      const { at, ends } = nearEdge(way)
      const distance = (from: Point) => Math.abs(from[axis] - at)
      const approaches = distance(point) <= distance(previous) + WOBBLE
      way.previous = point
      stopResting?.()
      if (!approaches || !pointInTriangle(point, start, ...ends)) return false
      stopResting = afterTask(() => {
        way = null
        onRest()
      }, restTimeout)
      return true
    },
  }
}
