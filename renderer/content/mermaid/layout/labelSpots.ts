import type { Box, Edge, GraphNode, Point } from '#renderer/content/mermaid/model.ts'
import { plateWidth, textLength } from './textSize.ts'

const shares = [0.5, 0.38, 0.62, 0.28, 0.72, 0.2, 0.8]
/** Above a line, below it, and farther away. */
const besides = [0, 20, -13, 33, -26]

/** Moves texts of edges a little, where they would lie on each other or under a node. */
export function labelSpots(edges: readonly Edge[], nodes: readonly GraphNode[]): void {
  const taken: Box[] = [...nodes]
  const settle = (spots: Point[], w: number, h: number): Point => {
    const plates = spots.map(({ x, y }): Box => ({ x: x - w / 2, y: y - h / 2, w, h }))
    const free = plates.findIndex((plate) => !taken.some((box) => overlap(box, plate)))
    taken.push(plates[Math.max(0, free)]!)
    return spots[Math.max(0, free)]!
  }
  for (const edge of edges) {
    if (!edge.label) continue
    const spot = settle([{ x: edge.labelX, y: edge.labelY }, ...pointsOn(edge.path)], plateWidth(edge.label), 20)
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
  const numbers = path
    .match(/-?\d[\d.e+-]*/g)!
    .slice(0, 8)
    .map(Number)
  return shares.map((t) => {
    const weights = [(1 - t) ** 3, 3 * (1 - t) ** 2 * t, 3 * (1 - t) * t ** 2, t ** 3]
    const along = (first: 0 | 1) => weights.reduce((sum, weight, at) => sum + weight * numbers[2 * at + first]!, 0)
    return { x: along(0), y: along(1) }
  })
}
