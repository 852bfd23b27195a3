/**
 * Nodes in layers, each behind those that lead to it. An edge that passes a layer gets a lane of its own there, like a very
 * narrow node: behind the nodes of that layer nobody would see it.
 */
import type {
  Box,
  Direction,
  Edge,
  GraphLayout,
  GraphNode,
  Link,
  Shape,
  Subgraph,
} from '#renderer/content/mermaid/model.ts'
import { type Cell, clearBoxes, roomBeside } from './clearBoxes.ts'
import { boxesAround, roomForBoxes } from './groupBoxes.ts'
import { labelSpots } from './labelSpots.ts'
import { rankNodes } from './rankNodes.ts'
import { type Lane, routeEdge, shiftPath, type Turn } from './routeEdge.ts'
import { measureNode, plateWidth, textWidth } from './textSize.ts'

export interface UnplacedNode {
  id: string
  label: string
  shape: Shape
  /** Given together, by who knows the size already. */
  w?: number
  h?: number
}

const laneSize = 8

export function layoutGraph(
  unplaced: readonly UnplacedNode[],
  links: readonly Link[],
  direction: Direction,
  subgraphs: readonly Subgraph[] = [],
): GraphLayout {
  const isHorizontal = direction === 'LR' || direction === 'RL'
  const isReversed = direction === 'BT' || direction === 'RL'

  const nodes = unplaced.map(({ id, label, shape, w, h }): GraphNode => {
    const size = w !== undefined && h !== undefined ? { lines: [label], w, h } : measureNode(label, shape)
    return { id, label, shape, x: 0, y: 0, ...size }
  })
  const ids = nodes.map(({ id }) => id)
  const ends = endsOf(ids, subgraphs)
  const ranks = rankNodes(ids, links.flatMap(ends.pairs))
  const last = Math.max(0, ...ranks.values())
  const layers: Cell[][] = Array.from({ length: last + 1 }, () => [])
  const groupsOf = (...ids: string[]) => subgraphs.filter(({ members }) => ids.every((id) => members.has(id)))
  const addCell = (
    node: GraphNode | null,
    size: number,
    layer: number,
    groups: readonly Subgraph[],
    neighbours: Cell[] = [],
  ): Cell => {
    const cell = { node, size, at: 0, layer, place: 0, index: 0, neighbours, groups }
    layers[layer]!.push(cell)
    return cell
  }
  const cells = new Map<string, Cell>()
  for (const [index, node] of nodes.entries()) {
    const rank = ranks.get(node.id)!
    const cell = addCell(node, isHorizontal ? node.h : node.w, isReversed ? last - rank : rank, groupsOf(node.id))
    cell.index = index
    cells.set(node.id, cell)
  }

  const gaps = layers.map((): number => (isHorizontal ? 76 : 62))
  const labels = layers.map((): number[] => [])
  const lanes = links.map((link) => {
    const byRank = (one: string, other: string) => ranks.get(one)! - ranks.get(other)!
    const source = cells.get(ends.of(link.from).sort(byRank).at(-1)!)!
    const target = cells.get(ends.of(link.to).sort(byRank)[0]!)!
    const [early, late] = isReversed ? [target, source] : [source, target]
    if (early.layer >= late.layer) return []
    const beside = isReversed ? source.layer - 1 : source.layer
    if (isHorizontal) {
      const toGroup = cells.has(link.from) && cells.has(link.to) ? 0 : 36
      gaps[beside] = Math.max(gaps[beside]!, roomFor(link) + toGroup)
    } else {
      if (link.label) labels[beside]!.push(plateWidth(link.label))
      // From box to box, an edge has less way than from node to node.
      if (!cells.has(link.from) || !cells.has(link.to)) gaps[beside] = 98
    }
    const own: Cell[] = []
    const around = groupsOf(link.from, link.to)
    for (let layer = early.layer + 1; layer < late.layer; layer++) {
      own.push(addCell(null, laneSize, layer, around, [own.at(-1) ?? early]))
    }
    late.neighbours.push(own.at(-1) ?? early)
    return isReversed ? own.reverse() : own
  })

  for (const [at, widths] of labels.entries()) {
    gaps[at]! += roomForRows(widths, layers.slice(at, at + 2))
    gaps[at] = Math.max(gaps[at]!, 8 + roomBetween(layers.slice(0, at + 1), layers.slice(at + 1), isHorizontal))
  }

  orderCells(layers)
  const sides = placeCells(layers, gaps, isHorizontal, subgraphs)

  const laneOf = ({ at, layer }: Cell): Lane => {
    const [near, far] = sides[layer]!
    return { at, from: isReversed ? far : near, to: isReversed ? near : far }
  }
  const groups = boxesAround(subgraphs, nodes)
  const turns = takeTurns(links, isHorizontal)
  const boxOf = (id: string): Box => cells.get(id)?.node ?? groups.find((group) => group.id === id)!
  const edges = links.map((link, index): Edge => {
    const [source, target] = [boxOf(link.from), boxOf(link.to)]
    const own = lanes[index]!.map(laneOf)
    return { ...link, ...routeEdge(source, target, direction, own, link, turns[index]!, nodes) }
  })
  labelSpots(edges, nodes)
  const farthestLane = Math.max(0, ...lanes.flat().map(({ at }) => at + laneSize))
  return fitted(nodes, edges, groups, isHorizontal ? [0, farthestLane] : [farthestLane, 0])
}

/** Edges between the same two lie side by side, so that each can be seen and read. */
function takeTurns(links: readonly Link[], isHorizontal: boolean): Turn[] {
  const widthOf = ({ label }: Link) => (isHorizontal ? 26 : label ? plateWidth(label) + 8 : 24)
  const sum = (some: readonly Link[]) => some.reduce((total, link) => total + widthOf(link), 0)
  return links.map((link) => {
    const all = links.filter(({ from, to }) => from === link.from && to === link.to)
    const at = all.indexOf(link)
    return { at, aside: sum(all.slice(0, at)) + widthOf(link) / 2 - sum(all) / 2 }
  })
}

/** For the boxes that end with the last of some layers, or begin with the next one. */
function roomBetween(before: readonly Cell[][], behind: readonly Cell[][], isSideways: boolean): number {
  const most = (layer: readonly Cell[] = [], others: readonly Cell[][]) => {
    const going = new Set(others.flat().flatMap(({ groups }) => groups))
    return Math.max(0, ...layer.map(({ groups }) => groups.filter((group) => !going.has(group)).length))
  }
  return roomForBoxes(most(before.at(-1), behind), most(behind[0], before), isSideways)
}

/** Each near those of earlier layers that it is connected with, and beside the others of its group. */
function orderCells(layers: readonly Cell[][]): void {
  for (const [at, layer] of layers.entries()) {
    if (at > 0) {
      const keys = new Map(layer.map((cell) => [cell, meanPlace(cell)]))
      layer.sort((one, other) => keys.get(one)! - keys.get(other)!)
    }
    layer.splice(0, layer.length, ...groupedCells(layer))
    for (const [place, cell] of layer.entries()) cell.place = place
  }
}

/** Each group as a whole where its first cell is, and inside of it the inner ones. */
function groupedCells(cells: readonly Cell[], depth = 0): Cell[] {
  const wholes = new Map<Subgraph | Cell, Cell[]>()
  for (const cell of cells) {
    const whole = cell.groups[depth] ?? cell
    wholes.set(whole, [...(wholes.get(whole) ?? []), cell])
  }
  return [...wholes].flatMap(([whole, own]) => ('members' in whole ? groupedCells(own, depth + 1) : own))
}

const meanPlace = ({ neighbours, index }: Cell): number =>
  neighbours.length > 0 ? neighbours.reduce((sum, { place }) => sum + place, 0) / neighbours.length : index

/** Every layer in the middle of the drawing, every node in the middle of its layer. Answers where each layer begins and ends. */
function placeCells(
  layers: readonly Cell[][],
  gaps: readonly number[],
  isHorizontal: boolean,
  subgraphs: readonly Subgraph[],
): [number, number][] {
  const [x0, y0] = subgraphs.length > 0 ? [44, 48] : [28, 28]
  const cellGap = isHorizontal ? 34 : 40
  const gapBehind = (cell: Cell, next: Cell | undefined) =>
    next ? Math.max(cellGap, roomBeside(cell, next, isHorizontal)) : 0
  const lengths = layers.map((layer) =>
    layer.reduce((sum, cell, at) => sum + cell.size + gapBehind(cell, layer[at + 1]), 0),
  )
  const span = Math.max(120, ...lengths)
  for (const [index, layer] of layers.entries()) {
    let beside = (isHorizontal ? y0 : x0) + Math.round((span - lengths[index]!) / 2)
    for (const [at, cell] of layer.entries()) {
      cell.at = beside + cell.size / 2
      beside += cell.size + gapBehind(cell, layer[at + 1])
    }
  }
  clearBoxes(layers, subgraphs, isHorizontal)

  const inFlow = (node: GraphNode) => (isHorizontal ? node.w : node.h)
  let cursor = isHorizontal ? x0 : y0
  return layers.map((layer, index) => {
    const thickness = layer.reduce((most, { node }) => (node ? Math.max(most, inFlow(node)) : most), 40)
    for (const { node, at, size } of layer) {
      if (!node) continue
      const start = cursor + Math.round((thickness - inFlow(node)) / 2)
      const beside = at - size / 2
      Object.assign(node, isHorizontal ? { x: start, y: beside } : { x: beside, y: start })
    }
    const begin = cursor
    cursor += thickness + gaps[index]!
    return [begin, begin + thickness]
  })
}

/** Whom an edge connects: a node, or all of a group. */
function endsOf(ids: readonly string[], subgraphs: readonly Subgraph[]) {
  const known = new Set(ids)
  const members = new Map(
    subgraphs
      .filter((group) => group.members.size > 0)
      .toReversed()
      .map((group) => [group.id, [...group.members]]),
  )
  const of = (id: string): string[] => (known.has(id) ? [id] : [...members.get(id)!])
  const pairs = (link: Link) => {
    const [from, to] = [of(link.from), of(link.to)]
    if (from.length + to.length > 2 && from.some((id) => to.includes(id))) return []
    // Between two groups, one for all.
    const sources = to.length > 1 ? from.slice(-1) : from
    return sources.flatMap((source) => to.map((target) => ({ from: source, to: target })))
  }
  return { of, pairs }
}

/** Between two nodes that stand side by side, for what is written on their edge. */
function roomFor({ label, leftCard, rightCard }: Link): number {
  const cards = leftCard || rightCard ? 88 : 28
  return label ? Math.ceil(plateWidth(label) + cards) : 0
}

/** Between two layers that stand one below the other: for many texts, or such as are too long to stand side by side. */
function roomForRows(widths: readonly number[], layers: readonly Cell[][]): number {
  const width = Math.max(...layers.map((layer) => layer.reduce((sum, { size }) => sum + size + 40, 0)))
  const rows = Math.ceil(widths.reduce((sum, each) => sum + each, 0) / width)
  return Math.min(22 * Math.max(0, widths.length - 2, rows - 1), 138)
}

/** Moved so that all of it is seen, and no larger than it needs to be. */
function fitted(
  nodes: GraphNode[],
  edges: Edge[],
  subgraphs: GraphLayout['subgraphs'],
  [lanesX, lanesY]: [number, number],
): GraphLayout {
  const boxes = [...nodes, ...subgraphs]
  const half = ({ label }: Edge) => Math.ceil(textWidth(label) / 2)
  const dx = 16 - Math.min(0, ...boxes.map(({ x }) => x), ...edges.map((edge) => edge.labelX - half(edge) - 12))
  const dy = 16 - Math.min(0, ...boxes.map(({ y }) => y), ...edges.map(({ labelY }) => labelY - 14))
  const points = edges.flatMap(({ leftCardPos, rightCardPos }) => [leftCardPos, rightCardPos])
  for (const point of [...boxes, ...points]) {
    if (!point) continue
    point.x += dx
    point.y += dy
  }
  for (const edge of edges) {
    edge.labelX += dx
    edge.labelY += dy
    edge.path = shiftPath(edge.path, dx, dy)
  }
  const right = [...boxes.map(({ x, w }) => x + w), ...edges.map((edge) => edge.labelX + half(edge) + 14)]
  const bottom = [...boxes.map(({ y, h }) => y + h), ...edges.map(({ labelY }) => labelY + 18)]
  return {
    width: Math.ceil(Math.max(240, lanesX + dx, ...right) + 24),
    height: Math.ceil(Math.max(120, lanesY + dy, ...bottom) + 24),
    nodes,
    edges,
    subgraphs,
  }
}
