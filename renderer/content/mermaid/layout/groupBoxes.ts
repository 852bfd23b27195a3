/** The boxes around groups of nodes, and the room that they need between the nodes. */
import type { Box, GraphLayout, GraphNode, Subgraph } from '#renderer/content/mermaid/model.ts'
import { textWidth } from './textSize.ts'

/** From a box to what is inside: nodes, and the boxes of inner groups. Above there is a line for the title. */
const toNode = { side: 18, top: 34, bottom: 16 }
const toBox = { side: 10, top: 24, bottom: 10 }

type Side = keyof typeof toNode

const depthRoom = (side: Side, depth: number): number => (depth > 0 ? toNode[side] + (depth - 1) * toBox[side] : 0)

/** Between two neighbours, where so many boxes end behind the first one and so many begin before the second one. */
export function roomForBoxes(ending: number, beginning: number, isSideways: boolean): number {
  if (ending + beginning === 0) return 0
  const [end, begin]: [Side, Side] = isSideways ? ['side', 'side'] : ['bottom', 'top']
  return depthRoom(end, ending) + depthRoom(begin, beginning) + 4
}

const isInside = (inner: Subgraph, outer: Subgraph): boolean =>
  [...inner.members].every((member) => outer.members.has(member))

export function boxesAround(subgraphs: readonly Subgraph[], nodes: readonly GraphNode[]): GraphLayout['subgraphs'] {
  const boxes: GraphLayout['subgraphs'] = []
  const done: [Subgraph, Box][] = []
  // An inner group is opened after the outer one.
  for (const group of subgraphs.toReversed()) {
    const own = nodes.filter(({ id }) => group.members.has(id))
    if (own.length === 0) continue
    const inner = done.flatMap(([other, box]) => (isInside(other, group) ? [box] : []))
    const parts = [...own.map((box) => ({ box, air: toNode })), ...inner.map((box) => ({ box, air: toBox }))]
    const left = Math.min(...parts.map(({ box, air }) => box.x - air.side))
    const top = Math.min(...parts.map(({ box, air }) => box.y - air.top))
    const right = Math.max(...parts.map(({ box, air }) => box.x + box.w + air.side))
    const bottom = Math.max(...parts.map(({ box, air }) => box.y + box.h + air.bottom))
    const { id, title } = group
    const box = { id, title, x: left, y: top, w: Math.max(right - left, textWidth(title) + 32), h: bottom - top }
    done.push([group, box])
    boxes.unshift(box)
  }
  return boxes
}
