/** The body between rest and full swim. */
import { pointsOf, spineOf, type VuzezMarkPart, vuzezMarkGeometry } from './markGeometry.ts'
import { type Point, spineFramePoint, type VuzezSpine } from './markSpine.ts'
import { type ShapeCommand, type VuzezShape, VuzezShapes } from './shapes.ts'

export interface PosedShape {
  /**
   * 'dorsal' is no stored shape: it is there only while `swim` is above 0.
   */
  id: VuzezShape['id'] | 'dorsal'
  role: VuzezShape['role']
  opacity: number
  path: readonly ShapeCommand[]
}

interface VuzezMarkPose {
  /** In the order in which they are drawn. */
  shapes: readonly PosedShape[]
  viewBox: readonly number[]
}

const lerp = (a: number, b: number, t: number) => a + (b - a) * t

/**
 * Mixes what describes the two spines, not their points, and then walks the spine anew. So the
 * body bends on its way instead of shrinking across: at half swim it is 144.485 long, between
 * 164.97 and 124.
 */
function poseSpine(swim: number, beat: number): VuzezSpine {
  const { mark, swim: stretched, beat: weights } = vuzezMarkGeometry()
  const mix = (from: number, to: number) => lerp(from, to, swim)
  // Degrees to radians, and less the less it swims: a beat of 90 at half swim turns by a quarter
  // of pi. The weights spread it over the steps towards the tail.
  const turn = ((beat * Math.PI) / 180) * swim
  return spineOf({
    anchor: [mix(mark.anchor[0], stretched.anchor[0]), mix(mark.anchor[1], stretched.anchor[1])],
    heading: mix(mark.heading, stretched.heading),
    length: mix(mark.length, stretched.length),
    kappa: mark.kappa.map((bend, step) => mix(bend, stretched.kappa[step]!) + turn * weights[step]!),
  })
}

/**
 * Turns the letters and numbers of a part back into a path. M takes one point, C three and Z none,
 * so `coords` must hold eight numbers for each point that the letters ask for, in the same order.
 */
function placePart({ commands, coords }: VuzezMarkPart, spine: VuzezSpine, swim: number): ShapeCommand[] {
  let at = 0
  const next = (): Point => {
    // The first four numbers are for rest, the next four for swimming. `u` and `v` place the point
    // on the spine; `dx` and `dy` add what the spine does not account for.
    const [u, v, dx, dy] = [0, 1, 2, 3].map((field) => lerp(coords[at + field]!, coords[at + field + 4]!, swim))
    at += 8
    const [x, y] = spineFramePoint(spine, u!, v!)
    return [x + dx!, y + dy!]
  }
  return [...commands].map((letter): ShapeCommand => {
    if (letter === 'M') return ['M', ...next()]
    return letter === 'C' ? ['C', ...next(), ...next(), ...next()] : ['Z']
  })
}

/** Every point through `change`. */
export const mapPath = (path: readonly ShapeCommand[], change: (point: Point) => Point): ShapeCommand[] =>
  path.map((command) => [command[0], ...pointsOf(command).flatMap(change)] as unknown as ShapeCommand)

/** `swim` from 0 to 1; `gaze` moves the eye; `beat`, in degrees, bends the tail. */
export function buildVuzezMarkPose(swim: number, gaze = 0, beat = 0): VuzezMarkPose {
  const { x, y, width, height } = VuzezShapes.space
  const look = (shape: PosedShape): PosedShape =>
    shape.id === 'eye' && gaze ? { ...shape, path: mapPath(shape.path, ([x, y]) => [x + gaze, y]) } : shape
  // At rest neither the geometry nor the beat is needed, and the fin on the back is left out.
  if (swim <= 0) return { shapes: VuzezShapes.shapes.map(look), viewBox: [x, y, width, height] }

  // Here `swim` has no upper limit; `VuzezMark` holds it within 0 and 1 before it calls.
  const spine = poseSpine(swim, beat)
  const { parts, mark, swim: stretched } = vuzezMarkGeometry()
  const dorsal: PosedShape = {
    id: 'dorsal',
    role: 'body',
    opacity: 1,
    path: placePart(parts.get('dorsal')!, spine, swim),
  }
  const shapes = VuzezShapes.shapes.flatMap((shape): PosedShape[] => {
    const part = parts.get(shape.id)
    const path = part ? placePart(part, spine, swim) : shape.path
    const posed = look({ ...shape, path, opacity: shape.id === 'flipper' ? 1 : shape.opacity })
    // The fin comes just before the body, so the body is painted over its foot.
    return shape.id === 'body' ? [dorsal, posed] : [posed]
  })
  // The view widens with the body: at half swim it is 139.233 wide, between 124 and 154.466.
  return { shapes, viewBox: mark.box.map((side, at) => lerp(side, stretched.box[at]!, swim)) }
}
