/**
 * What the creature is drawn with: the places of its dots at rest, and shapes as distances, negative inside. The middle of
 * the creature is 0, and y grows downwards.
 */
import { cloudData } from './cloudData.ts'

const { abs, atan2, cos, max, min, PI, sin, sqrt } = Math

/** `Math.hypot` takes ten times as long, and this is asked a million times. */
export const hypot = (x: number, y: number): number => sqrt(x * x + y * y)

export const clamp = (value: number, low = 0, high = 1): number => min(high, max(low, value))
export const lerp = (a: number, b: number, t: number): number => a + (b - a) * t
function smoothstep(from: number, to: number, value: number): number {
  const t = clamp((value - from) / (to - from))
  return t * t * (3 - 2 * t)
}
/** From 0 to 1. */
export const ease = (value: number): number => smoothstep(0, 1, value)
export const radians = (degrees: number): number => (degrees * PI) / 180

// The dots ---------------------------------------------------------------------------------------------------------------

export type Point = readonly [x: number, y: number]

const digits = (at: number) => Number.parseInt(cloudData.slice(at, at + 2), 36)

/** In an order that scatters: the first ten already lie all over the body. */
export const VUZEZ_DOT_CLOUD: readonly Point[] = Array.from({ length: cloudData.length / 4 }, (_, at) => [
  -0.435326 + (digits(at * 4) * 0.870652) / 237,
  -0.3889466 + (digits(at * 4 + 2) * 0.778812) / 106,
])

export const DOTS = VUZEZ_DOT_CLOUD.length

export const alongDiagonal = ([x, y]: Point): number => 0.78 * x + 0.62 * y

/** Whoever takes the first place of a shape, the second, and so on: that way each dot has a short way to go. */
export const DIAGONAL_DOT_ORDER: readonly number[] = VUZEZ_DOT_CLOUD.map((dot, at) => [alongDiagonal(dot), at] as const)
  .sort(([a, first], [b, second]) => a - b || first - second)
  .map(([, at]) => at)

// Shapes -----------------------------------------------------------------------------------------------------------------

export const sdCircle = (x: number, y: number, cx: number, cy: number, r: number): number => hypot(x - cx, y - cy) - r

export const sdRing = (x: number, y: number, cx: number, cy: number, r: number, w: number): number =>
  abs(hypot(x - cx, y - cy) - r) - w

/** Nearly: exact only for a circle. */
export function sdEllipse(x: number, y: number, cx: number, cy: number, rx: number, ry: number, angle = 0): number {
  const [dx, dy, c, s] = [x - cx, y - cy, cos(angle), sin(angle)]
  return (hypot((dx * c + dy * s) / rx, (dy * c - dx * s) / ry) - 1) * min(rx, ry)
}

/** `hx` and `hy` are half its sides, corners included. */
export function sdRoundBox(
  x: number,
  y: number,
  cx: number,
  cy: number,
  hx: number,
  hy: number,
  r = 0,
  angle = 0,
): number {
  const [dx, dy, c, s] = [x - cx, y - cy, cos(angle), sin(angle)]
  const qx = abs(dx * c + dy * s) - (hx - r)
  const qy = abs(dy * c - dx * s) - (hy - r)
  return hypot(max(qx, 0), max(qy, 0)) + min(max(qx, qy), 0) - r
}

/** A line from a to b, `w` to each side. */
export function sdCapsule(x: number, y: number, ax: number, ay: number, bx: number, by: number, w: number): number {
  const [dx, dy] = [bx - ax, by - ay]
  const t = clamp(((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy || 1))
  return hypot(x - ax - t * dx, y - ay - t * dy) - w
}

/** Part of a ring: `span` degrees around the angle `middle`. */
export function sdArc(
  x: number,
  y: number,
  cx: number,
  cy: number,
  r: number,
  w: number,
  middle: number,
  span: number,
): number {
  const [centre, half] = [radians(middle), radians(span) / 2]
  let angle = atan2(y - cy, x - cx) - centre
  if (angle > PI) angle -= 2 * PI
  if (angle < -PI) angle += 2 * PI
  if (abs(angle) <= half) return sdRing(x, y, cx, cy, r, w)
  const end = centre + (angle < 0 ? -half : half)
  return hypot(x - cx - r * cos(end), y - cy - r * sin(end)) - w
}

function insidePolygon(x: number, y: number, points: readonly Point[]): boolean {
  let inside = false
  let [bx, by] = points.at(-1)!
  for (const [ax, ay] of points) {
    if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) inside = !inside
    bx = ax
    by = ay
  }
  return inside
}

export function sdPolygon(x: number, y: number, points: readonly Point[]): number {
  let nearest = Number.POSITIVE_INFINITY
  let [bx, by] = points.at(-1)!
  for (const [ax, ay] of points) {
    nearest = min(nearest, sdCapsule(x, y, bx, by, ax, ay, 0))
    bx = ax
    by = ay
  }
  return insidePolygon(x, y, points) ? -nearest : nearest
}

export const sdUnion = min

/** Joined with a fillet of about `k`. */
export function sdSmoothUnion(a: number, b: number, k: number): number {
  const h = clamp(0.5 + (0.5 * (b - a)) / k)
  return lerp(b, a, h) - k * h * (1 - h)
}

/** The first without the second. */
export const sdSubtract = (a: number, b: number): number => max(a, -b)
