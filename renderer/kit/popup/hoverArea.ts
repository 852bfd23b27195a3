/** The way from a trigger to its popup. While the pointer is on it, the popup stays. */
import type { Rect } from './placementGeometry.ts'

type Point = readonly [x: number, y: number]

/** Above 0 when the point lies to the left of the way from a to b, as one walks. */
const turn = ([ax, ay]: Point, [bx, by]: Point, [x, y]: Point) => (bx - ax) * (y - ay) - (by - ay) * (x - ax)

/** Answers whether a point lies in the smallest area without dents that holds both rectangles. */
export function hoverSafeArea(trigger: Rect, popup: Rect, margin = 4): (x: number, y: number) => boolean {
  const hull = convexHull([trigger, popup].flatMap((rect) => cornersOf(rect, margin)))
  return (x, y) => hull.every((point, at) => turn(point, hull[(at + 1) % hull.length]!, [x, y]) >= 0)
}

function cornersOf({ x, y, width, height }: Rect, margin: number): Point[] {
  const [left, right] = [x - margin, x + width + margin]
  const [top, bottom] = [y - margin, y + height + margin]
  return [
    [left, top],
    [right, top],
    [right, bottom],
    [left, bottom],
  ]
}

/** Once along one side and once back along the other. */
function convexHull(points: Point[]): Point[] {
  const sorted = points.toSorted(([ax, ay], [bx, by]) => ax - bx || ay - by)
  return [...chain(sorted), ...chain(sorted.toReversed())]
}

function chain(points: Point[]): Point[] {
  const kept: Point[] = []
  for (const point of points) {
    while (kept.length > 1 && turn(kept.at(-2)!, kept.at(-1)!, point) <= 0) kept.pop()
    kept.push(point)
  }
  return kept.slice(0, -1)
}
