import type { Box, Direction, Link, Point } from '#renderer/content/mermaid/model.ts'

/** Where an edge passes a layer: at that place beside its nodes, from one side of the layer to the other. */
export interface Lane {
  at: number
  from: number
  to: number
}

export interface Route {
  path: string
  labelX: number
  labelY: number
  leftCardPos?: Point
  rightCardPos?: Point
}

type Curve = [start: Point, control: Point, control: Point, end: Point]

const curveTo = ([, one, other, end]: Curve): string => `C ${one.x} ${one.y}, ${other.x} ${other.y}, ${end.x} ${end.y}`

const pathOf = (curve: Curve): string => `M ${curve[0].x} ${curve[0].y} ${curveTo(curve)}`

const between = (start: Point, end: Point, share: number): Point => ({
  x: start.x + share * (end.x - start.x),
  y: start.y + share * (end.y - start.y),
})

/** The way of an edge, and where its texts stand. */
export function routeEdge(source: Box, target: Box, direction: Direction, lanes: readonly Lane[], link: Link): Route {
  if (source === target) return around(source)
  const isHorizontal = direction === 'LR' || direction === 'RL'
  const [from, to] = [middle(source), middle(target)]
  const ahead = isHorizontal ? to.x - from.x : to.y - from.y
  const isForward = direction === 'LR' || direction === 'TD' ? ahead > 0 : ahead < 0
  if (!isForward) {
    return isHorizontal ? withCards(over(source, target), link, true) : withCards(beside(source, target), link, false)
  }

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
  const stops = lanes.flatMap(({ at, from: near, to: far }) =>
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
  const curves = [bend(start, first, isHorizontal, sign)]
  for (let at = 1; at < points.length; at += 2) curves.push(bend(points[at]!, points[at + 1]!, isHorizontal, sign))
  const path = curves.map((curve, at) => (at === 0 ? pathOf(curve) : `L ${curve[0].x} ${curve[0].y} ${curveTo(curve)}`))
  const label = between(start, first, 0.5)
  const route = { path: path.join(' '), start, end, labelX: label.x, labelY: label.y - (isHorizontal ? 8 : 0) }
  return withCards(route, link, isHorizontal, first, last)
}

const middle = ({ x, y, w, h }: Box): Point => ({ x: x + w / 2, y: y + h / 2 })

function bend(start: Point, end: Point, isHorizontal: boolean, sign: number): Curve {
  if (isHorizontal) {
    const reach = sign * Math.max(24, 0.45 * Math.abs(end.x - start.x))
    return [start, { x: start.x + reach, y: start.y }, { x: end.x - reach, y: end.y }, end]
  }
  const reach = sign * Math.max(22, 0.45 * Math.abs(end.y - start.y))
  return [start, { x: start.x, y: start.y + reach }, { x: end.x, y: end.y - reach }, end]
}

function around({ x, y, w, h }: Box): Route {
  const start = { x: x + w, y: y + Math.round(0.3 * h) }
  const end = { x: x + w, y: y + Math.round(0.7 * h) }
  const path = pathOf([start, { x: start.x + 36, y: start.y - 14 }, { x: end.x + 36, y: end.y + 14 }, end])
  return { path, labelX: x + w + 40, labelY: y + Math.round(h / 2) }
}

type Bent = Route & { start: Point; end: Point }

function over(source: Box, target: Box): Bent {
  const start = { x: source.x + source.w / 2, y: source.y }
  const end = { x: target.x + target.w / 2, y: target.y }
  const y = Math.min(source.y, target.y) - 34
  const path = pathOf([start, { x: start.x, y }, { x: end.x, y }, end])
  return { path, start, end, labelX: (start.x + end.x) / 2, labelY: y + 6 }
}

function beside(source: Box, target: Box): Bent {
  const [from, to] = [middle(source), middle(target)]
  const isRight = from.x >= to.x
  const start = { x: isRight ? source.x + source.w : source.x, y: from.y }
  const end = { x: isRight ? target.x + target.w : target.x, y: to.y }
  const x = isRight ? Math.max(start.x, end.x) + 38 : Math.min(start.x, end.x) - 38
  const path = pathOf([start, { x, y: start.y }, { x, y: end.y }, end])
  return { path, start, end, labelX: x, labelY: (start.y + end.y) / 2 }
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
    ...(leftCard && { leftCardPos: cardSpot(start, first, isHorizontal) }),
    ...(rightCard && { rightCardPos: cardSpot(end, last, isHorizontal) }),
  }
}

/** Over an edge that runs sideways, or under one that also falls; beside one that runs up or down. */
function cardSpot(from: Point, to: Point, isHorizontal: boolean): Point {
  if (!isHorizontal) return { x: from.x + 16, y: from.y + (to.y > from.y ? 16 : -8) }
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
