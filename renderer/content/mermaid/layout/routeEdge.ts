import type { Box, Direction, Link, Point } from '#renderer/content/mermaid/model.ts'
import { type Curve, curveTo, middle, pathOf } from './curves.ts'
import { plateWidth, textLength } from './textSize.ts'
import { type Bent, wayBack } from './wayBack.ts'

/** Where an edge passes a layer: at that place beside its nodes, from one side of the layer to the other. */
export interface Lane {
  at: number
  from: number
  to: number
}

/** Of several edges between the same two: each has a way of its own. */
export interface Turn {
  at: number
  /** How far the middle of the edge lies from the straight way. */
  aside: number
}

export interface Route {
  path: string
  labelX: number
  labelY: number
  leftCardPos?: Point
  rightCardPos?: Point
}

const between = (start: Point, end: Point, share: number): Point => ({
  x: start.x + share * (end.x - start.x),
  y: start.y + share * (end.y - start.y),
})

const overlap = (one: Box, other: Box, isSideways: boolean): boolean =>
  isSideways
    ? one.x < other.x + other.w && other.x < one.x + one.w
    : one.y < other.y + other.h && other.y < one.y + one.h

/** In the middle of both, but at the same height, or one right above the other. */
function facing(source: Box, target: Box, isAbove: boolean): [Point, Point] {
  const shared = (start: 'x' | 'y', size: 'w' | 'h') =>
    (Math.max(source[start], target[start]) + Math.min(source[start] + source[size], target[start] + target[size])) / 2
  const place = isAbove ? { x: shared('x', 'w') } : { y: shared('y', 'h') }
  return [
    { ...middle(source), ...place },
    { ...middle(target), ...place },
  ]
}

/** The way of an edge, and where its texts stand. */
export function routeEdge(
  source: Box,
  target: Box,
  direction: Direction,
  lanes: readonly Lane[],
  link: Link,
  turn: Turn,
  nodes: readonly Box[],
): Route {
  if (source === target) return around(source, link.label, turn.at)
  const runsSideways = direction === 'LR' || direction === 'RL'
  // Two groups may stand beside each other: then it goes straight across.
  const isAcross = overlap(source, target, runsSideways) && !overlap(source, target, !runsSideways)
  const isHorizontal = runsSideways !== isAcross
  const [from, to] = isAcross ? facing(source, target, runsSideways) : [middle(source), middle(target)]
  const ahead = isHorizontal ? to.x - from.x : to.y - from.y
  const isForward = isAcross || (direction === 'LR' || direction === 'TD' ? ahead > 0 : ahead < 0)
  if (!isForward) return withCards(wayBack(source, target, isHorizontal, 30 * turn.at, nodes), link, isHorizontal)

  // From the side that looks at the target to the side that looks back.
  const sign = Math.sign(ahead)
  const [start, end] = isHorizontal
    ? [
        { x: from.x + (sign * source.w) / 2, y: from.y },
        { x: to.x - (sign * target.w) / 2, y: to.y },
      ]
    : [
        { x: from.x, y: from.y + (sign * source.h) / 2 },
        { x: to.x, y: to.y - (sign * target.h) / 2 },
      ]
  const stops = (isAcross ? [] : lanes).flatMap(({ at, from: near, to: far }) =>
    isHorizontal
      ? [
          { x: near, y: at },
          { x: far, y: at },
        ]
      : [
          { x: at, y: near },
          { x: at, y: far },
        ],
  )
  const first = stops[0] ?? end
  const last = stops.at(-1) ?? start
  const points = [...stops, end]
  const aside = lanes.length > 0 ? 0 : turn.aside
  const curves = [bend(start, first, isHorizontal, sign, aside)]
  for (let at = 1; at < points.length; at += 2) curves.push(bend(points[at]!, points[at + 1]!, isHorizontal, sign))
  const path = curves.map((curve, at) => (at === 0 ? pathOf(curve) : `L ${curve[0].x} ${curve[0].y} ${curveTo(curve)}`))
  const label = between(start, first, 0.5)
  const [labelX, labelY] = isHorizontal ? [label.x, label.y - 8 + aside] : [label.x + aside, label.y]
  const route = { path: path.join(' '), start, end, labelX, labelY }
  return withCards(route, link, isHorizontal, first, last)
}

function bend(start: Point, end: Point, isHorizontal: boolean, sign: number, aside = 0): Curve {
  if (Math.hypot(end.x - start.x, end.y - start.y) < 22) return [start, start, end, end]
  // The middle of a curve goes three quarters of the way with its control points.
  const off = aside / 0.75
  if (isHorizontal) {
    const reach = sign * Math.max(24, 0.45 * Math.abs(end.x - start.x))
    return [start, { x: start.x + reach, y: start.y + off }, { x: end.x - reach, y: end.y + off }, end]
  }
  const reach = sign * Math.max(22, 0.45 * Math.abs(end.y - start.y))
  return [start, { x: start.x + off, y: start.y + reach }, { x: end.x + off, y: end.y - reach }, end]
}

function around({ x, y, w, h }: Box, label: string, turn: number): Route {
  const start = { x: x + w, y: y + Math.round(0.3 * h) }
  const end = { x: x + w, y: y + Math.round(0.7 * h) }
  const reach = 36 + 24 * turn
  const path = pathOf([start, { x: start.x + reach, y: start.y - 14 }, { x: end.x + reach, y: end.y + 14 }, end])
  // A long text begins behind the curve: farther left, the box would hide it.
  const labelX = x + w + Math.max(40, label ? reach - 6 + plateWidth(label) / 2 : 0)
  return { path, labelX, labelY: y + Math.round(h / 2) }
}

/** `first`, `last`: where the way leads from either end, if not straight to the other one. */
function withCards(
  { start, end, ...route }: Bent,
  { leftCard, rightCard }: Link,
  isHorizontal: boolean,
  first = end,
  last = start,
): Route {
  return {
    ...route,
    ...(leftCard && { leftCardPos: cardSpot(leftCard, start, first, isHorizontal) }),
    ...(rightCard && { rightCardPos: cardSpot(rightCard, end, last, isHorizontal) }),
  }
}

/** Over an edge that runs sideways, or under one that also falls; beside one that runs up or down, where it doesn't turn to. */
function cardSpot(card: string, from: Point, to: Point, isHorizontal: boolean): Point {
  if (!isHorizontal) {
    const off = Math.max(16, 6 + textLength(card) * 3.3)
    return { x: from.x + (to.x > from.x ? -off : off), y: from.y + (to.y > from.y ? 16 : -8) }
  }
  const point = between(from, to, 0.16)
  return { x: point.x, y: point.y + (to.y > from.y ? 16 : -8) }
}

/** Only coordinates have digits in such a path, x and y by turns. */
export function shiftPath(path: string, dx: number, dy: number): string {
  let isY = true
  return path.replace(/-?\d[\d.e+-]*/g, (number) => {
    isY = !isY
    return `${Math.round((Number(number) + (isY ? dy : dx)) * 10) / 10}`
  })
}
