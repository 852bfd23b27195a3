/** A diagram with its coordinates: what reading and layout make of a source, and all that is drawn. */

export interface Point {
  x: number
  y: number
}

/**
 * x and y are the upper left corner, and y grows downward.
 */
export interface Box extends Point {
  w: number
  h: number
}

/**
 * Along LR and TD the coordinate grows from source to target, along RL and BT it shrinks; an edge
 * against that is led around by `wayBack`.
 */
export type Direction = 'TD' | 'LR' | 'RL' | 'BT'

export type Shape =
  'rect' | 'round' | 'stadium' | 'circle' | 'cylinder' | 'diamond' | 'hexagon' | 'subroutine' | 'note' | 'start' | 'end'

export type Marker = 'none' | 'arrow' | 'inherit' | 'comp' | 'agg' | 'circle' | 'cross'

/** Two that are connected, as the source says it. */
export interface Link {
  from: string
  to: string
  label: string
  style: 'solid' | 'dotted' | 'thick'
  markerStart: Marker
  markerEnd: Marker
  /** How many there are at that end. */
  leftCard?: string
  /**
   * Stands at the `to` end, `leftCard` at the `from` end, whichever of them is drawn farther left.
   */
  rightCard?: string
}

export interface Edge extends Link {
  path: string
  /**
   * The middle of the label, not where its text begins.
   */
  labelX: number
  labelY: number
  /**
   * Present only if the link has a card at that end.
   */
  leftCardPos?: Point
  rightCardPos?: Point
}

export interface GraphNode extends Box {
  id: string
  label: string
  /**
   * The label as wrapped for drawing; empty for start and end, which show no text.
   */
  lines: string[]
  shape: Shape
}

export interface Subgraph {
  id: string
  title: string
  members: Set<string>
}

export interface GraphLayout {
  width: number
  height: number
  nodes: GraphNode[]
  edges: Edge[]
  subgraphs: (Box & { id: string; title: string })[]
}

export interface Participant {
  id: string
  label: string
  actor: boolean
}

export interface Message {
  kind: 'message'
  from: string
  to: string
  label: string
  dashed: boolean
  arrow: 'filled' | 'open' | 'cross'
  /** An arrowhead at the sender as well. */
  both?: boolean
  /**
   * Shown before the label if it is there, as in "3. text".
   */
  index?: number
}

export interface Note {
  kind: 'note'
  placement: 'over' | 'left' | 'right'
  /**
   * A note on the left or right stands beside the first; one over them is centred between the
   * outermost.
   */
  targets: string[]
  text: string
}

/**
 * `fromX` is greater than `toX` when the message runs to the left, and equal to it in a self loop.
 */
export type PlacedMessage = Message & { y: number; fromX: number; toX: number; selfLoop: boolean }
export type PlacedNote = Box & { kind: 'note'; text: string; lines: string[] }

/** Messages that belong together, and where among them another case begins. */
export type Group = Box & { label: string; sections: { label: string; y: number }[] }

export interface SequenceDiagram {
  kind: 'sequence'
  width: number
  height: number
  headerHeight: number
  lifelineTop: number
  lifelineBottom: number
  /**
   * Here x is the lifeline, in the middle of the header, unlike the left edge in a Box.
   */
  participants: (Participant & { x: number; w: number })[]
  /**
   * In the order of the source, which is also the order from top to bottom.
   */
  events: (PlacedMessage | PlacedNote)[]
  groups: Group[]
}

export interface ClassBox {
  id: string
  name: string
  stereotype: string | null
  fields: string[]
  methods: string[]
}

export interface Entity {
  id: string
  name: string
  /**
   * Several keys share one string, with a comma between them: "PK,FK".
   */
  attributes: { type: string; name: string; key: string }[]
}

export interface ChartSeries {
  type: 'bar' | 'line'
  values: number[]
}

export interface ChartSource {
  title: string
  xLabel: string
  yLabel: string
  categories: string[]
  range: [number, number] | null
  series: ChartSeries[]
}

/**
 * The range, which may be null in the source, is replaced by a `yMin` and `yMax` that are always
 * numbers.
 */
export interface Chart extends Omit<ChartSource, 'range'> {
  kind: 'xychart'
  width: number
  height: number
  yMin: number
  yMax: number
  yTicks: number[]
  plot: Box
}

interface Sized {
  width: number
  height: number
}

/**
 * `kind` tells the cases apart; `edges` exists only in those with nodes, classes or entities.
 */
export type MermaidModel =
  | (GraphLayout & { kind: 'flowchart' | 'state'; direction: Direction })
  | SequenceDiagram
  | (Sized & { kind: 'class'; classes: (ClassBox & Box & { headerH: number; fieldsH: number })[]; edges: Edge[] })
  | (Sized & { kind: 'er'; entities: (Entity & Box & { headerH: number })[]; edges: Edge[] })
  | Chart
