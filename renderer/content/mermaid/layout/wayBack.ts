import type { Box, Point } from '#renderer/content/mermaid/model.ts'
import { type Curve, curvePoint, middle, pathOf } from './curves.ts'

export interface Bent {
  path: string
  start: Point
  end: Point
  labelX: number
  labelY: number
}

interface Bow {
  curve: Curve
  label: Point
}

/** On which side (1 is its usual one), and how much farther out than usual: the first that passes no box is taken. */
const tries = [
  [1, 0],
  [1, 30],
  [1, 65],
  [-1, 0],
  [-1, 30],
  [-1, 65],
  [1, 110],
  [-1, 110],
  [1, 170],
  [-1, 170],
  [1, 250],
  [-1, 250],
] as const

/** Against the flow: beside both boxes, on the side and as far out as it takes to pass no other one. */
export function wayBack(source: Box, target: Box, isHorizontal: boolean, out: number, others: readonly Box[]): Bent {
  const bow = isHorizontal ? overOrUnder : besideBoth
  const [from, to] = [middle(source), middle(target)]
  const first = isHorizontal || from.x < to.x ? -1 : 1
  const inTheWay = others.filter((box) => box !== source && box !== target)
  let best: Bow | null = null
  let fewest = Number.POSITIVE_INFINITY
  for (const [side, more] of tries) {
    const tried = bow(source, target, first * side, out + more)
    const hidden = hiddenPoints(tried.curve, inTheWay)
    if (hidden < fewest) [best, fewest] = [tried, hidden]
    if (hidden === 0) break
  }
  const { curve, label } = best!
  return { path: pathOf(curve), start: curve[0], end: curve[3], labelX: label.x, labelY: label.y }
}

const air = 4

function hiddenPoints(curve: Curve, boxes: readonly Box[]): number {
  let hidden = 0
  for (let at = 1; at < 24; at++) {
    const { x, y } = curvePoint(curve, at / 24)
    const isIn = (box: Box) => x > box.x - air && x < box.x + box.w + air && y > box.y - air && y < box.y + box.h + air
    if (boxes.some(isIn)) hidden++
  }
  return hidden
}

/** `side`: -1 is above. A curve reaches three quarters of the way to its control points, and its label goes with it. */
function overOrUnder(source: Box, target: Box, side: number, out: number): Bow {
  const edge = ({ y, h }: Box) => (side < 0 ? y : y + h)
  const start = { x: middle(source).x, y: edge(source) }
  const end = { x: middle(target).x, y: edge(target) }
  const outermost = side * Math.max(side * start.y, side * end.y)
  const y = outermost + side * (34 + out)
  const label = { x: (start.x + end.x) / 2, y: outermost + side * (28 + 0.75 * out) }
  return { curve: [start, { x: start.x, y }, { x: end.x, y }, end], label }
}

/** `side`: -1 is left. */
function besideBoth(source: Box, target: Box, side: number, out: number): Bow {
  const edge = ({ x, w }: Box) => (side < 0 ? x : x + w)
  const start = { x: edge(source), y: middle(source).y }
  const end = { x: edge(target), y: middle(target).y }
  const outermost = side * Math.max(side * start.x, side * end.x)
  const x = outermost + side * (38 + out)
  const label = { x: outermost + side * (38 + 0.75 * out), y: (start.y + end.y) / 2 }
  return { curve: [start, { x, y: start.y }, { x, y: end.y }, end], label }
}
