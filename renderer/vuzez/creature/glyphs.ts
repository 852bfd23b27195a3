/** Pictures of what the Vuzez does, as distances: each tells how far a point is from it, and to which piece that belongs. */
import {
  type Point,
  radians,
  sdArc,
  sdCapsule,
  sdCircle,
  sdEllipse,
  sdPolygon,
  sdRing,
  sdRoundBox,
  sdSmoothUnion,
  sdSubtract,
  sdUnion,
} from './field.ts'

/**
 * Only 'delegating' has no picture of its own name: getGlyphForm turns it into delegating2 or
 * delegating3 by the number of agents, and one motion serves both.
 */
export type GlyphKind =
  | 'thinking'
  | 'reading'
  | 'searching'
  | 'editing'
  | 'executing'
  | 'testing'
  | 'browsing'
  | 'computer'
  | 'memory'
  | 'responding'
  | 'delegating'
  | 'waiting'
  | 'done'

/** Two small ones delegate, or three. */
export type FieldKind = Exclude<GlyphKind, 'delegating'> | 'delegating2' | 'delegating3'

/**
 * FormSampler copies zone and part onto each slot, and slotMotion.ts picks the movement by part,
 * so a part renumbered here must be renumbered there too.
 */
interface GlyphSample {
  /** Negative inside. */
  d: number
  /** 2 shines most. */
  zone: number
  /** What moves together. */
  part: number
}

/**
 * x grows to the right and y downwards. Slots are looked for only up to about 0.9 from the middle,
 * so what lies farther out gets no dots.
 */
type Glyph = (x: number, y: number) => GlyphSample

const sample = (d: number, zone: number, part: number): GlyphSample => ({ d, zone, part })
const { abs, cos, max, min, sin } = Math

/**
 * As y grows downwards, -90 points straight up. The order runs from left to right and becomes
 * parts 2 to 6, along which the pulse in slotMotion.ts travels.
 */
const rayAngles = [-155, -118, -90, -62, -25].map(radians)

/** A bulb with its filament and five rays. */
const thinking: Glyph = (x, y) => {
  const bulb = sdSubtract(
    sdSmoothUnion(sdCircle(x, y, 0, -0.14, 0.39), sdRoundBox(x, y, 0, 0.18, 0.21, 0.13, 0.04), 0.08),
    sdSmoothUnion(sdCircle(x, y, 0, -0.15, 0.255), sdRoundBox(x, y, 0, 0.1, 0.105, 0.1, 0.03), 0.05),
  )
  const filament = sdUnion(
    sdCapsule(x, y, 0, 0.09, 0, -0.13, 0.044),
    sdCapsule(x, y, 0, -0.13, -0.09, -0.22, 0.038),
    sdCapsule(x, y, 0, -0.13, 0.09, -0.22, 0.038),
  )
  const bands = sdUnion(sdRoundBox(x, y, 0, 0.39, 0.19, 0.044, 0.03), sdRoundBox(x, y, 0, 0.52, 0.13, 0.042, 0.03))
  const rays = rayAngles.map((angle) => {
    // Rays leave from the middle of the glass at (0, -0.14). Their round ends begin 0.51 - 0.04 =
    // 0.47 away and the glass ends at 0.39, so a gap of 0.08 stays.
    const [dx, dy] = [cos(angle), sin(angle)]
    return sdCapsule(x, y, 0.51 * dx, 0.51 * dy - 0.14, 0.67 * dx, 0.67 * dy - 0.14, 0.04)
  })
  const ray = min(...rays)
  const d = sdUnion(bulb, filament, bands, ray)
  if (filament <= min(bulb, ray)) return sample(d, 2, 1)
  // min hands back one of the very numbers in rays, so indexOf finds it. The ray at -90 has index
  // 2 and gets part 4.
  if (ray <= min(bulb, bands)) return sample(d, 2, rays.indexOf(ray) + 2)
  return sample(d, y > 0.3 ? 1 : 0, 0)
}

const leftPage: Point[] = [
  [-0.78, -0.44],
  [-0.052, -0.34],
  [-0.052, 0.52],
  [-0.78, 0.42],
]
/**
 * The mirrored corners run the other way round, so this relies on sdPolygon being negative inside
 * for either direction.
 */
const rightPage = leftPage.map(([x, y]): Point => [-x, y])

/** An open book. */
const reading: Glyph = (x, y) => {
  const pages = sdUnion(sdPolygon(x, y, leftPage), sdPolygon(x, y, rightPage))
  const lines = [-0.2, 0.03, 0.26].map((at) =>
    sdUnion(
      sdCapsule(x, y, -0.63, at - 0.04, -0.19, at + 0.02, 0.036),
      sdCapsule(x, y, 0.19, at + 0.02, 0.63, at - 0.04, 0.036),
    ),
  )
  const cover = sdUnion(sdCapsule(x, y, -0.76, 0.54, 0, 0.62, 0.026), sdCapsule(x, y, 0, 0.62, 0.76, 0.54, 0.026))
  // The lines are cut out of the pages before the cover joins, so they can't cut into it. Part
  // tells the pages apart, which lift in opposite directions.
  return sample(sdUnion(sdSubtract(pages, min(...lines)), cover), abs(x) < 0.18 ? 1 : 0, x > 0 ? 1 : 0)
}

/**
 * These aren't points: each pair holds where a line ends on the right, and its height. All start
 * at x = -0.72.
 */
const textLines: readonly Point[] = [
  [-0.34, -0.58],
  [-0.56, -0.34],
  [-0.52, 0.16],
  [-0.18, 0.4],
]

/** A magnifier over lines of text. */
const searching: Glyph = (x, y) => {
  const ring = sdRing(x, y, -0.1, -0.1, 0.38, 0.072)
  const glint = sdArc(x, y, -0.1, -0.1, 0.2356, 0.028, -132, 68)
  const tool = sdUnion(ring, sdCapsule(x, y, 0.1774, 0.1774, 0.62, 0.62, 0.082), glint)
  // A disc wider than the lens is cleared from the text, 0.49 against the ring's 0.38, so the
  // lines stop short of the rim.
  const lines = sdSubtract(
    min(...textLines.map(([end, at]) => sdCapsule(x, y, -0.72, at, end, at, 0.026))),
    sdCircle(x, y, -0.1, -0.1, 0.49),
  )
  return tool <= lines ? sample(tool, glint < ring ? 2 : 1, 1) : sample(lines, 0, 0)
}

const slant = radians(-45)
const pencilTip: Point[] = [
  [-0.34, -0.135],
  [-0.34, 0.135],
  [-0.63, 0],
]

/** A pencil over the line that it has written. */
const editing: Glyph = (x, y) => {
  // Turns the point into the pencil's own frame, where a runs along it and b across. The tip at a
  // = -0.63, b = 0 is at about (-0.41, 0.39) in the picture, above the underline at y = 0.58.
  const [dx, dy, c, s] = [x - 0.04, y + 0.06, cos(slant), sin(slant)]
  const [a, b] = [dx * c + dy * s, dy * c - dx * s]
  const shaft = max(abs(a - 0.06) - 0.36, abs(b) - 0.135)
  const whole = sdUnion(shaft, sdRoundBox(a, b, 0.52, 0, 0.085, 0.135, 0.04), sdPolygon(a, b, pencilTip))
  const grooves = sdUnion(sdRoundBox(a, b, -0.32, 0, 0.026, 0.16), sdRoundBox(a, b, 0.43, 0, 0.026, 0.16))
  const pencil = sdSubtract(whole, grooves)
  const underline = sdCapsule(x, y, -0.44, 0.58, 0.62, 0.58, 0.04)
  if (underline < pencil) return sample(underline, 2, 2)
  return sample(pencil, a < -0.34 ? 2 : a > 0.43 ? 1 : 0, 1)
}

/** A wrench with a nut in its jaw. */
const executing: Glyph = (x, y) => {
  const jaw = sdRoundBox(x, y, 0.41, -0.41, 0.24, 0.135, 0.02, slant)
  const head = sdSubtract(sdCircle(x, y, 0.25, -0.25, 0.3), jaw)
  const handle = sdCapsule(x, y, 0.06, -0.06, -0.38, 0.38, 0.108)
  const eye = sdSubtract(sdCircle(x, y, -0.44, 0.44, 0.19), sdCircle(x, y, -0.44, 0.44, 0.085))
  const whole = sdUnion(sdSmoothUnion(head, handle, 0.05), eye)
  // Hole and nut share the centre (0.28, -0.28), about which slotMotion.ts turns the wrench, so
  // all three must move together. Radii of 0.128 and 0.066 keep 0.062 free between them.
  const wrench = sdSubtract(whole, sdCircle(x, y, 0.28, -0.28, 0.128))
  const nut = sdCircle(x, y, 0.28, -0.28, 0.066)
  return nut < wrench ? sample(nut, 2, 2) : sample(wrench, head < handle ? 1 : 0, 1)
}

const flaskSides: Point[] = [
  [-0.135, -0.22],
  [0.135, -0.22],
  [0.58, 0.58],
  [-0.58, 0.58],
]
/**
 * Its lower edge at y = 0.16 is the surface of the liquid, and isLiquid begins at the same height.
 */
const flaskAir: Point[] = [
  [-0.074, -0.2],
  [0.074, -0.2],
  [0.27, 0.16],
  [-0.27, 0.16],
]

/** A flask with bubbles. */
const testing: Glyph = (x, y) => {
  const neck = sdUnion(sdCapsule(x, y, -0.18, -0.6, 0.18, -0.6, 0.046), sdRoundBox(x, y, 0, -0.4, 0.135, 0.2, 0.02))
  const outer = sdSmoothUnion(
    sdUnion(neck, sdPolygon(x, y, flaskSides)),
    sdRoundBox(x, y, 0, 0.56, 0.56, 0.06, 0.05),
    0.04,
  )
  const air = sdUnion(sdRoundBox(x, y, 0, -0.38, 0.074, 0.24), sdPolygon(x, y, flaskAir))
  const held = sdUnion(
    sdCircle(x, y, -0.15, 0.39, 0.062),
    sdCircle(x, y, 0.16, 0.45, 0.07),
    sdCircle(x, y, 0.02, 0.28, 0.048),
  )
  const flask = sdSubtract(sdSubtract(outer, air), held)
  const rising = sdUnion(sdCircle(x, y, -0.02, -0.75, 0.048), sdCircle(x, y, 0.09, -0.44, 0.038))
  if (rising < flask) return sample(rising, 2, 2)
  const isLiquid = y > 0.16 && y < 0.54 && abs(x) < 0.48
  return isLiquid ? sample(flask, 1, 1) : sample(flask, 0, 0)
}

/** A globe. */
const browsing: Glyph = (x, y) => {
  const disc = sdCircle(x, y, 0, 0, 0.66)
  // The disc trims each bar to the globe. At a height of 0.32 a circle of radius 0.64 reaches
  // 0.554 to each side, so 0.5504 just meets the ring.
  const across = (at: number, reach: number, w: number) => max(sdCapsule(x, y, -reach, at, reach, at, w), disc)
  const lines = sdUnion(
    sdRing(x, y, 0, 0, 0.64, 0.056),
    across(0, 0.64, 0.038),
    across(-0.32, 0.5504, 0.032),
    across(0.32, 0.5504, 0.032),
  )
  const meridian = sdSubtract(sdEllipse(x, y, 0, 0, 0.33, 0.64), sdEllipse(x, y, 0, 0, 0.25, 0.58))
  return meridian <= lines ? sample(meridian, 2, x >= 0 ? 1 : 2) : sample(lines, 1, 0)
}

/**
 * The first corner is the tip. The ripple is centred on it here and grows from it in
 * slotMotion.ts, so the three must agree.
 */
const pointer: Point[] = [
  [-0.24, -0.48],
  [-0.24, 0.34],
  [-0.04, 0.16],
  [0.1, 0.48],
  [0.23, 0.42],
  [0.09, 0.1],
  [0.34, 0.1],
]

/** A pointer that clicks, and a bar. */
const computer: Glyph = (x, y) => {
  const arrow = sdPolygon(x, y, pointer)
  const ripple = sdArc(x, y, -0.24, -0.48, 0.22, 0.034, -125, 105)
  const bar = sdRoundBox(x, y, 0.38, 0.56, 0.26, 0.066, 0.034)
  if (ripple < min(arrow, bar)) return sample(ripple, 2, 2)
  return bar < arrow ? sample(bar, 0, 0) : sample(arrow, 1, 1)
}

const sheet = (x: number, y: number, at: number) =>
  sdPolygon(x, y - at, [
    [0, -0.24],
    [0.64, 0],
    [0, 0.24],
    [-0.64, 0],
  ])

/** Three sheets on top of each other. */
const memory: Glyph = (x, y) => {
  const top = sheet(x, y, -0.36)
  // Taking 0.058 off a distance makes the shape larger. The grown copy, 0.15 higher, hides all but
  // the front edge: at x = 0 the middle sheet spans -0.2 to 0.28, and only about 0.188 to 0.28 is
  // left.
  const middle = sdSubtract(sheet(x, y, 0.04), sheet(x, y, -0.11) - 0.058)
  const bottom = sdSubtract(sheet(x, y, 0.44), sheet(x, y, 0.29) - 0.058)
  if (top <= min(middle, bottom)) return sample(top, 2, 1)
  return middle <= bottom ? sample(middle, 1, 2) : sample(bottom, 0, 3)
}

const bubbleTail: Point[] = [
  [-0.36, 0.24],
  [-0.48, 0.62],
  [-0.08, 0.34],
]
const dotsAt = [-0.28, 0, 0.28]

/** A speech bubble with three dots. */
const responding: Glyph = (x, y) => {
  const whole = sdUnion(sdEllipse(x, y, 0, -0.06, 0.66, 0.46), sdPolygon(x, y, bubbleTail))
  // Each hole has a radius of 0.115 and its dot 0.056, so the dots stand free of the bubble.
  const bubble = sdSubtract(whole, min(...dotsAt.map((at) => sdCircle(x, y, at, -0.06, 0.115))))
  const dots = dotsAt.map((at) => sdCircle(x, y, at, -0.06, 0.056))
  const dot = min(...dots)
  return dot < bubble ? sample(dot, 2, dots.indexOf(dot) + 1) : sample(bubble, y < -0.2 ? 1 : 0, 0)
}

const smallFin: Point[] = [
  [-0.16, -0.14],
  [-0.03, -0.14],
  [-0.18, -0.29],
]

/** Seen from the side, with a light belly (zone 1) and a tail that wags (part 1). */
function smallVuzezField(x: number, y: number, cx: number, cy: number, scale: number): GlyphSample {
  const [a, b] = [(x - cx) / scale, (y - cy) / scale]
  const trunk = sdSmoothUnion(
    sdEllipse(a, b, 0.25, 0.01, 0.38, 0.22, 0.05),
    sdEllipse(a, b, -0.07, 0, 0.35, 0.165, -0.1),
    0.09,
  )
  const body = sdUnion(
    sdSmoothUnion(trunk, sdCapsule(a, b, -0.2, -0.01, -0.49, -0.04, 0.076), 0.07),
    sdPolygon(a, b, smallFin),
    sdEllipse(a, b, -0.6, -0.19, 0.175, 0.062, -0.74),
    sdEllipse(a, b, -0.59, 0.11, 0.165, 0.058, 0.66),
    sdEllipse(a, b, 0.1, 0.2, 0.15, 0.052, 0.5),
  )
  // Reckoned in the creature's own measure, the distance is scaled back to that of the field.
  // Without this, delegating would compare creatures of different sizes by different measures.
  const d = sdSubtract(body, sdCircle(a, b, 0.37, -0.02, 0.056)) * scale
  return sample(d, b > 0.03 && a > -0.05 ? 1 : 0, a < -0.35 ? 1 : 0)
}

const delegating =
  (...places: readonly (readonly [x: number, y: number, scale: number])[]): Glyph =>
  (x, y) => {
    const group = places.map((place) => smallVuzezField(x, y, ...place))
    const at = group.reduce((best, { d }, index) => (d < group[best]!.d ? index : best), 0)
    const { d, zone, part } = group[at]!
    // Each creature gets two parts, body and tail: the third one's tail is 1 + 2 * 2 + 1 = 6. The
    // delegating motion undoes this sum. The second one's zone is raised, so it shines all over.
    return sample(d, at === 1 ? zone + 1 : zone, 1 + 2 * at + part)
  }

const bellSkirt: Point[] = [
  [-0.34, -0.16],
  [0.34, -0.16],
  [0.5, 0.32],
  [-0.5, 0.32],
]

/** A bell that rings. */
const waiting: Glyph = (x, y) => {
  const dome = sdSubtract(sdCircle(x, y, 0, -0.16, 0.34), sdRoundBox(x, y, 0, 0.6, 1, 0.28))
  // The knob at (0, -0.58) is the point about which bell and clapper swing in slotMotion.ts.
  const bell = sdUnion(
    sdCircle(x, y, 0, -0.58, 0.072),
    sdSmoothUnion(dome, sdPolygon(x, y, bellSkirt), 0.06),
    sdRoundBox(x, y, 0, 0.33, 0.56, 0.062, 0.04),
  )
  const clapper = sdCircle(x, y, 0, 0.54, 0.098)
  const waves = sdUnion(sdArc(x, y, 0, -0.04, 0.66, 0.036, 180, 50), sdArc(x, y, 0, -0.04, 0.66, 0.036, 0, 50))
  if (clapper < min(bell, waves)) return sample(clapper, 2, 2)
  return waves < bell ? sample(waves, 2, 3) : sample(bell, abs(y - 0.33) < 0.09 ? 2 : 1, 1)
}

/** A check mark. */
const done: Glyph = (x, y) => {
  const short = sdCapsule(x, y, -0.5, 0.04, -0.12, 0.42, 0.118)
  const long = sdCapsule(x, y, -0.12, 0.42, 0.54, -0.34, 0.118)
  return sample(min(short, long), long < short ? 2 : 1, 1)
}

/**
 * Each place is a centre and a scale. The second is the largest in both groups, and is the one
 * that delegating brightens.
 */
export const ActivityGlyphs: Readonly<Record<FieldKind, Glyph>> = {
  ...{ thinking, reading, searching, editing, executing, testing, browsing, computer, memory, responding },
  delegating2: delegating([-0.1, -0.3, 0.72], [0.16, 0.3, 0.76]),
  delegating3: delegating([-0.1, -0.46, 0.62], [0.22, 0.01, 0.7], [-0.06, 0.48, 0.6]),
  ...{ waiting, done },
}
