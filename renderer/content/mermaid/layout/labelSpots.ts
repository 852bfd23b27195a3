import type { Box, Edge, GraphNode, Point } from '#renderer/content/mermaid/model.ts'
import { type Curve, curvePoint } from './curves.ts'
import { plateWidth, textLength } from './textSize.ts'

const shares = [0.5, 0.38, 0.62, 0.28, 0.72, 0.2, 0.8]
/** Above a line, below it, and farther away. */
const besides = [0, 20, -13, 33, -26]
/** Off the line, where there is no room on it: one step at a time, to all sides. */
const steps = [1, 2, 3, 4, 5, 6, 7, 8].flatMap((far) => [
  [0, far],
  [0, -far],
  [far, 0],
  [-far, 0],
  [far, far],
  [-far, far],
  [far, -far],
  [-far, -far],
]) as [number, number][]

/** Moves texts of edges a little, where they would lie on each other or under a node. */
export function labelSpots(edges: readonly Edge[], nodes: readonly GraphNode[]): void {
  const taken: Box[] = [...nodes]
  const settle = (spots: readonly Point[], w: number, h: number): Point => {
    const plateAt = ({ x, y }: Point): Box => ({ x: x - w / 2, y: y - h / 2, w, h })
    const isFree = (spot: Point) => !taken.some((box) => overlap(box, plateAt(spot)))
    const spot = spots.find(isFree) ?? spots[0]!
    taken.push(plateAt(spot))
    return spot
  }
  for (const edge of edges) {
    if (!edge.label) continue
    const { labelX: x, labelY: y } = edge
    const besideLine = steps.map(([right, down]) => ({ x: x + 24 * right, y: y + 11 * down }))
    const spot = settle([{ x, y }, ...pointsOn(edge.path), ...besideLine], plateWidth(edge.label), 20)
    edge.labelX = spot.x
    edge.labelY = spot.y
  }
  for (const { leftCard = '', leftCardPos, rightCard = '', rightCardPos } of edges) {
    for (const [card, point] of [
      [leftCard, leftCardPos],
      [rightCard, rightCardPos],
    ] as const) {
      if (!point) continue
      // Its point is the line that the letters stand on.
      const spots = besides.map((down) => ({ x: point.x, y: point.y - 4 + down }))
      point.y = settle(spots, textLength(card) * 6.6, 10).y + 4
    }
  }
}

const overlap = (one: Box, other: Box): boolean =>
  one.x < other.x + other.w && other.x < one.x + one.w && one.y < other.y + other.h && other.y < one.y + one.h

/** On the first curve of a path, the middle first. */
function pointsOn(path: string): Point[] {
  const numbers = path.match(/-?\d[\d.e+-]*/g)!.map(Number)
  const curve = [0, 2, 4, 6].map((at) => ({ x: numbers[at]!, y: numbers[at + 1]! })) as Curve
  return shares.map((share) => curvePoint(curve, share))
}
