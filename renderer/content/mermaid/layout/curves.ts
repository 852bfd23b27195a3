/*
 * Cubic Bézier curves as four points, written as SVG path text or evaluated at a share of their
 * course.
 */
import type { Box, Point } from '#renderer/content/mermaid/model.ts'

export type Curve = [start: Point, control: Point, control: Point, end: Point]

/**
 * Leaves out the start, since the pen is already there; so curves can be chained.
 */
export const curveTo = ([, one, other, end]: Curve): string =>
  `C ${one.x} ${one.y}, ${other.x} ${other.y}, ${end.x} ${end.y}`

export const pathOf = (curve: Curve): string => `M ${curve[0].x} ${curve[0].y} ${curveTo(curve)}`

/** Where one is after a share of the way. */
export function curvePoint(curve: Curve, share: number): Point {
  const rest = 1 - share
  // They add up to 1: halfway, 0.125, 0.375, 0.375 and 0.125.
  const weights = [rest ** 3, 3 * rest ** 2 * share, 3 * rest * share ** 2, share ** 3]
  const sum = (axis: 'x' | 'y') => curve.reduce((total, point, at) => total + weights[at]! * point[axis], 0)
  return { x: sum('x'), y: sum('y') }
}

export const middle = ({ x, y, w, h }: Box): Point => ({ x: x + w / 2, y: y + h / 2 })
