import type { GraphNode, Subgraph } from '#renderer/content/mermaid/model.ts'
import { roomForBoxes } from './groupBoxes.ts'

/** What has a place in a layer. */
export interface Cell {
  node: GraphNode | null
  /** Along the layer. */
  size: number
  at: number
  layer: number
  place: number
  index: number
  /** In earlier layers. */
  neighbours: Cell[]
  /** Those around it, the outermost first. */
  groups: readonly Subgraph[]
}

/** Groups can be in each other's way so that it never ends. Then some overlap. */
const mostRounds = 6

/** Between two that stand side by side, for the boxes around only one of them. */
export function roomBeside(one: Cell, next: Cell, isHorizontal: boolean): number {
  // The same innermost one at the same depth: then all the others are the same too.
  if (one.groups.length === next.groups.length && one.groups.at(-1) === next.groups.at(-1)) return 0
  const ending = one.groups.filter((group) => !next.groups.includes(group)).length
  const beginning = next.groups.filter((group) => !one.groups.includes(group)).length
  return roomForBoxes(ending, beginning, !isHorizontal)
}

/** Moves nodes aside that would stand in the box of a group they don't belong to. */
export function clearBoxes(layers: readonly Cell[][], subgraphs: readonly Subgraph[], isHorizontal: boolean): void {
  const first = Math.min(...layers.flat().map(startOf))
  for (let round = 0, isMoved = true; isMoved && round < mostRounds; round++) {
    isMoved = false
    for (const group of subgraphs) if (clearBox(layers, group, isHorizontal)) isMoved = true
  }
  const lack = first - Math.min(...layers.flat().map(startOf))
  for (const cell of layers.flat()) cell.at += Math.max(0, lack)
}

const startOf = ({ at, size }: Cell): number => at - size / 2
const endOf = ({ at, size }: Cell): number => at + size / 2

function clearBox(layers: readonly Cell[][], group: Subgraph, isHorizontal: boolean): boolean {
  const isOwn = ({ groups }: Cell) => groups.includes(group)
  const members = layers.flat().filter(isOwn)
  const places = members.map(({ layer }) => layer)
  const center = (Math.min(...members.map(startOf)) + Math.max(...members.map(endOf))) / 2
  let isMoved = false
  const move = (cells: readonly Cell[], by: number) => {
    for (const cell of cells) cell.at += by
    isMoved = true
  }
  for (const layer of layers.slice(Math.min(...places), Math.max(...places) + 1)) {
    const own = layer.findIndex(isOwn)
    const isBehind = (cell: Cell, at: number) => (own < 0 ? cell.at >= center : at > own)
    const others = layer.flatMap((cell, at) =>
      cell.node && !isOwn(cell) ? [{ cell, at, behind: isBehind(cell, at) }] : [],
    )
    for (const { cell, at } of others.filter(({ behind }) => behind)) {
      const least = Math.max(...members.map((member) => endOf(member) + roomBeside(member, cell, isHorizontal)))
      if (startOf(cell) < least) move(layer.slice(at), least - startOf(cell))
    }
    for (const { cell, at } of others.filter(({ behind }) => !behind).toReversed()) {
      const most = Math.min(...members.map((member) => startOf(member) - roomBeside(cell, member, isHorizontal)))
      if (endOf(cell) > most) move(layer.slice(0, at + 1), most - endOf(cell))
    }
  }
  return isMoved
}
