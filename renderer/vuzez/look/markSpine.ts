/** A spine as the angles by which it turns, and what lies on it. Angles are radians, y grows downwards. */

export type Point = readonly [x: number, y: number]

export interface SpineProfile {
  anchor: Point
  /** Of the first step. */
  heading: number
  length: number
  /** How much it turns, step by step. */
  kappa: readonly number[]
}

export interface VuzezSpine extends SpineProfile {
  pts: readonly Point[]
  theta: readonly number[]
}

export const steps = 240

export function integrateSpine(anchor: Point, heading: number, length: number, kappa: readonly number[]): VuzezSpine {
  const pts: Point[] = [anchor]
  const theta = [heading]
  for (const [at, turn] of kappa.entries()) {
    const next = theta[at]! + turn / steps
    const middle = (theta[at]! + next) / 2
    const [x, y] = pts[at]!
    theta.push(next)
    pts.push([x + (length / steps) * Math.cos(middle), y + (length / steps) * Math.sin(middle)])
  }
  return { anchor, heading, length, kappa, pts, theta }
}

const lerp = (a: number, b: number, t: number) => a + (b - a) * t

/** The point at the fraction `u` of the spine, `v` beside it. */
export function spineFramePoint({ pts, theta }: VuzezSpine, u: number, v: number): Point {
  const at = Math.min(steps - 1, Math.max(0, Math.floor(u * steps)))
  const part = u * steps - at
  const angle = lerp(theta[at]!, theta[at + 1]!, part)
  const [from, to] = [pts[at]!, pts[at + 1]!]
  return [lerp(from[0], to[0], part) + v * Math.sin(angle), lerp(from[1], to[1], part) - v * Math.cos(angle)]
}
