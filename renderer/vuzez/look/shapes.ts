/** The outline of the Vuzez's body at rest. */
import { shapeData } from './shapeData.ts'

export type ShapeCommand =
  | readonly [letter: 'M', x: number, y: number]
  | readonly [letter: 'C', x1: number, y1: number, x2: number, y2: number, x: number, y: number]
  | readonly [letter: 'Z']

export interface VuzezShape {
  id: (typeof shapeData)[number]['id']
  /** A hole is cut out of the body. It runs the other way round, so that one fill of all parts leaves it open. */
  role: 'body' | 'hole'
  /** 0: hidden at rest, there for other poses. */
  opacity: 0 | 1
  /** One closed curve. */
  path: readonly ShapeCommand[]
}

const commandsOf = (path: string): ShapeCommand[] => [
  ...(path.match(/[MC][^MC]+/g) ?? []).map(
    (text) => [text[0], ...text.slice(1).split(' ').map(Number)] as unknown as ShapeCommand,
  ),
  ['Z'],
]

/** In the order in which they are drawn; y grows downwards. */
export const VuzezShapes = {
  schema: 1,
  space: { x: -62, y: -65, width: 124, height: 130 },
  shapes: shapeData.map((shape): VuzezShape => ({ ...shape, path: commandsOf(shape.path) })),
} as const

/** To the nearest thousandth, halves away from zero. */
const short = (value: number) => `${(Math.sign(value) * Math.round(Math.abs(value) * 1000)) / 1000}`

export const shapePathToSvg = (path: readonly ShapeCommand[]): string =>
  path.map(([letter, ...numbers]) => letter + numbers.map(short).join(' ')).join(' ')

export const VUZEZ_BODY_PATH = VuzezShapes.shapes
  .filter(({ opacity }) => opacity > 0)
  .map(({ path }) => shapePathToSvg(path))
  .join(' ')

export const VUZEZ_BODY_BOUNDS = { x: -46.88, y: -42.1, width: 94.45, height: 84.69 } as const

/** From the back to the belly. */
export const VUZEZ_BODY_GRADIENT = { x1: -30, y1: -30, x2: 34, y2: 32 } as const
