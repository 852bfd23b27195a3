/** Where each point of the body lies beside the spine: curled up at rest, and stretched out when it swims. */
import { integrateSpine, type Point, type SpineProfile, spineFramePoint, steps } from './markSpine.ts'
import { type ShapeCommand, VuzezShapes } from './shapes.ts'

interface PosedSpine extends SpineProfile {
  /** What is seen of the pose: x, y, width, height. */
  box: readonly [number, number, number, number]
}

export interface VuzezMarkPart {
  /** The letters of its path. */
  commands: string
  /** Eight numbers for each point: along the spine, beside it, and what is left in x and y; at rest, then swimming. */
  coords: Float64Array
}

interface VuzezMarkGeometry {
  steps: number
  mark: PosedSpine
  swim: PosedSpine
  /** How much each step takes of a beat of the tail. */
  beat: readonly number[]
  parts: ReadonlyMap<string, VuzezMarkPart>
}

const perStep = (turn: (step: number) => number) => Array.from({ length: steps }, (_, step) => turn(step))
const rise = (step: number, from: number, to: number) => {
  const t = Math.min(1, Math.max(0, (step - from) / (to - from)))
  return t * t * (3 - 2 * t)
}

/** Where along the body it bends most, how much, and over which length. */
const bends = [
  [0.281, 3.88, 0.17],
  [0.459, 1.76, 0.19],
  [0.688, 9.3, 0.135],
  [0.989, -3.43, 0.072],
] as const
const bendAt = (u: number) =>
  bends.reduce((sum, [at, most, width]) => sum + most * Math.exp(-(((u - at) / width) ** 2)), 0)

const mark: PosedSpine = {
  ...{ anchor: [47, -1.5], heading: 2.5004, length: 164.97, box: [-62, -65, 124, 130] },
  kappa: perStep((step) => bendAt((step + 0.5) / steps)),
}
const swim: PosedSpine = {
  ...{ anchor: [60, -12], heading: Math.PI - 0.1, length: 124, box: [-87.192, -31.606, 154.466, 47.543] },
  kappa: perStep((step) => 1.5 * rise(step, 71, 220)),
}

export const spineOf = ({ anchor, heading, length, kappa }: SpineProfile) =>
  integrateSpine(anchor, heading, length, kappa)

const posed = new Set(['body', 'pouch', 'pleat-1', 'pleat-2', 'eye', 'flipper', 'flukes'])

/** The fin on the back, as wide and high as it is when it swims. At rest it lies within the spine. */
function dorsalPart(): VuzezMarkPart {
  const pieces = 28
  const coords = Array.from({ length: 1 + 3 * pieces }, (_, at) => {
    const t = at / (3 * pieces)
    const u = 0.5 + 0.12 * (t < 0.5 ? 2 * t : 2 - 2 * t)
    const height = t < 0.5 ? 0 : 9 * Math.sin(Math.PI * (2 * t - 1)) ** 2
    return [u, 0, 0, 0, u + height / 200, -13 - height, 0, 0]
  })
  return { commands: `M${'C'.repeat(pieces)}Z`, coords: new Float64Array(coords.flat()) }
}

let geometry: VuzezMarkGeometry | null = null

/** Reckoned when a Vuzez swims for the first time: most never do. */
export function vuzezMarkGeometry(): VuzezMarkGeometry {
  if (geometry) return geometry
  const [resting, swimming] = [spineOf(mark), spineOf(swim)]
  const shorter = swim.length / mark.length

  function place(point: Point): number[] {
    const away = ([x, y]: Point) => Math.hypot(point[0] - x, point[1] - y)
    let step = 0
    for (let at = 1; at < steps; at++) if (away(resting.pts[at]!) < away(resting.pts[step]!)) step = at
    const [[x, y], angle, u] = [resting.pts[step]!, resting.theta[step]!, step / steps]
    const [dx, dy] = [point[0] - x, point[1] - y]
    const [along, beside] = [dx * Math.cos(angle) + dy * Math.sin(angle), dx * Math.sin(angle) - dy * Math.cos(angle)]
    const foot = spineFramePoint(resting, u, beside)
    const way = swimming.theta[step]!
    const rest = [along * shorter * Math.cos(way), along * shorter * Math.sin(way)]
    return [u, beside, point[0] - foot[0], point[1] - foot[1], u, beside * shorter, ...rest]
  }

  const parts = new Map<string, VuzezMarkPart>([['dorsal', dorsalPart()]])
  for (const { id, path } of VuzezShapes.shapes) {
    if (!posed.has(id)) continue
    const coords = path.flatMap((command) => pointsOf(command).flatMap(place))
    parts.set(id, { commands: path.map(([letter]) => letter).join(''), coords: new Float64Array(coords) })
  }
  const beat = perStep((step) => (40 / 11) * rise(step, 119, 228))
  geometry = { steps, mark, swim, beat, parts }
  return geometry
}

export function pointsOf([, ...numbers]: ShapeCommand): Point[] {
  const points: Point[] = []
  for (let at = 0; at < numbers.length; at += 2) points.push([numbers[at]!, numbers[at + 1]!])
  return points
}
