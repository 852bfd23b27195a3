/** Paints the dots. Small creatures are a silhouette of large ones; on large creatures fine ones lie over it. */
import { VUZEZ_BODY_BOUNDS, VUZEZ_BODY_GRADIENT, VUZEZ_BODY_PATH } from '#renderer/vuzez/look/shapes.ts'
import { clamp, DOTS, lerp, VUZEZ_DOT_CLOUD } from './field.ts'
import { getGlyphForm } from './forms.ts'
import type { GlyphKind } from './glyphs.ts'
import { BODY_SCALE, type DotField } from './motion.ts'

/** How far apart the dots of the body look. All their sizes are measured by it. */
const dotPitch = 0.0279205

interface DotLayout {
  /** Of the canvas, in px. */
  size: number
  lightTheme: boolean
  /** It never shows a glyph, so the body takes all the room. */
  vuzezOnly: boolean
  hollow: boolean
  /** The glyph that it shows, and for how many. */
  glyph: GlyphKind | null
  agents: number
}

/** Discs, or rings of a width. Those of nearly the same colour are painted at once. */
interface DotLayer {
  opacity: number
  radius: number
  stroke: number
  /** Colour → dots */
  buckets: ReadonlyMap<string, readonly number[]>
}

interface ContourOverlay {
  x: number
  y: number
  scale: number
  weight: number
  /** How much of the dots is seen within the outline. */
  pigment: number
  back: string
  belly: string
}

interface DotFieldLayout {
  /** The middle of the canvas, and the px of one unit of the field. */
  centre: number
  scale: number
  contour: ContourOverlay | null
  base: DotLayer
  detail: DotLayer | null
}

/** The dots farthest back and farthest down: the outline goes from the colour of one to that of the other. */
const backDot = VUZEZ_DOT_CLOUD.reduce((best, [x], at) => (x < VUZEZ_DOT_CLOUD[best]![0] ? at : best), 0)
const bellyDot = VUZEZ_DOT_CLOUD.reduce((best, [, y], at) => (y > VUZEZ_DOT_CLOUD[best]![1] ? at : best), 0)

const colourAt = ({ materials }: DotField, dot: number) => `rgb(${materials.slice(dot * 4, dot * 4 + 3).join(' ')})`

/** `isSolid`: what overlaps must not shine through, so the body's dots are opaque. */
function bucketDotLayer({ materials, morph }: DotField, isSolid: boolean): Map<string, number[]> {
  const buckets = new Map<number, number[]>()
  for (let dot = 0; dot < DOTS; dot++) {
    let alpha = materials[dot * 4 + 3]!
    if (alpha <= 0) continue
    if (isSolid) alpha = alpha >= 0.85 ? 1 : alpha + (1 - alpha) * (1 - morph)
    const [red, green, blue] = [materials[dot * 4]!, materials[dot * 4 + 1]!, materials[dot * 4 + 2]!]
    const key = ((red >> 3) << 15) | ((green >> 3) << 10) | ((blue >> 3) << 5) | Math.round(alpha * 16)
    const bucket = buckets.get(key)
    if (bucket) bucket.push(dot)
    else buckets.set(key, [dot])
  }
  const colour = (key: number) =>
    `rgb(${(key >> 15) << 3} ${((key >> 10) & 31) << 3} ${((key >> 5) & 31) << 3} / ${(key & 31) / 16})`
  return new Map([...buckets].map(([key, dots]) => [colour(key), dots]))
}

/** All dots in their mean colour. */
function averageDotLayer({ materials }: DotField): { alpha: number; buckets: Map<string, number[]> } {
  const sums = [0, 0, 0, 0]
  for (const [at, value] of materials.entries()) sums[at % 4]! += value / DOTS
  const [red, green, blue, alpha] = sums
  const dots = Array.from({ length: DOTS }, (_, dot) => dot)
  return {
    alpha: alpha!,
    buckets: new Map([[`rgb(${[red, green, blue].map((byte) => Math.round(byte!)).join(' ')})`, dots]]),
  }
}

/** The smooth outline of the body, which follows its first dot. Null once a glyph forms. */
function placeContour(field: DotField, centre: number, scale: number, detail: number): ContourOverlay | null {
  const weight = Math.max(0, 1 - 5 * field.morph)
  if (weight === 0) return null
  const { x, y, width, height } = VUZEZ_BODY_BOUNDS
  const [restingX, restingY] = VUZEZ_DOT_CLOUD[0]!
  const unit = (scale * 1.6682) / width
  return {
    x: centre + (field.points[0]! - BODY_SCALE * restingX) * scale - (x + width / 2) * unit,
    y: centre + (field.points[1]! - BODY_SCALE * restingY) * scale - (y + height / 2) * unit,
    ...{ scale: unit, weight, pigment: 0.16 * (1 - detail) },
    ...{ back: colourAt(field, backDot), belly: colourAt(field, bellyDot) },
  }
}

function layoutDotField(field: DotField, layout: DotLayout): DotFieldLayout {
  const { size, lightTheme, vuzezOnly, hollow, glyph, agents } = layout
  const { morph } = field
  const centre = size / 2
  const scale = centre * (vuzezOnly ? 1.1 : 0.92)
  const resting = dotPitch * scale
  const pitch = glyph && morph > 0 ? lerp(resting, getGlyphForm(glyph, agents).pitch * scale, morph) : resting
  const wide = pitch * (1.2 - 0.4 * morph)
  const fine = clamp((resting - 1.6) / 1.6)
  const shade = lerp(1, lightTheme ? 0.68 : 0.62, fine)
  const seen = Math.min(1, 2 * fine)

  const average = hollow ? averageDotLayer(field) : null
  const base: DotLayer = {
    ...{ opacity: shade * (average?.alpha ?? 1), radius: wide, stroke: 0 },
    buckets: average?.buckets ?? bucketDotLayer(field, true),
  }
  const place = { centre, scale, contour: placeContour(field, centre, scale, seen), base }
  if (fine === 0) return { ...place, detail: null }
  const radius = lerp(wide, 0.32 * pitch, fine)
  const shape = hollow ? { radius: 0.78 * radius, stroke: Math.max(0.65, 0.52 * radius) } : { radius, stroke: 0 }
  return { ...place, detail: { ...shape, opacity: seen, buckets: bucketDotLayer(field, false) } }
}

type Context = CanvasRenderingContext2D

export function drawDotField(context: Context, field: DotField, layout: DotLayout): void {
  const { centre, scale, contour, base, detail } = layoutDotField(field, layout)
  const pixel = 1 / context.getTransform().a

  /** The first dots lie all over the body, so a part of them does if they are larger. */
  function draw({ radius: whole, stroke, buckets }: DotLayer, opacity: number, part = 1) {
    const radius = whole / Math.sqrt(part)
    // So small a disc looks like a square, which is painted in a third of the time.
    const side = radius < pixel && !stroke ? radius * Math.sqrt(Math.PI) : 0
    context.globalAlpha = opacity
    context.lineWidth = stroke
    for (const [colour, dots] of buckets) {
      context.beginPath()
      for (const dot of dots) {
        if (dot >= part * DOTS) break
        const x = centre + field.points[dot * 2]! * scale
        const y = centre + field.points[dot * 2 + 1]! * scale
        if (side) {
          context.rect(x - side / 2, y - side / 2, side, side)
          continue
        }
        context.moveTo(x + radius, y)
        context.arc(x, y, radius, 0, 2 * Math.PI)
      }
      context.fillStyle = context.strokeStyle = colour
      if (stroke) context.stroke()
      else context.fill()
    }
  }

  const dotted = 1 - (contour?.weight ?? 0)
  if (dotted > 0) {
    draw(base, 1)
    fade(context, dotted * base.opacity)
    if (detail) draw(detail, dotted * detail.opacity)
  }
  if (contour) {
    context.save()
    fillBody(context, contour, base.opacity, detail !== null)
    if (contour.pigment > 0) draw(base, contour.weight * contour.pigment * base.opacity, detail ? 1 : 0.3)
    if (detail) draw(detail, contour.weight * detail.opacity)
    context.restore()
  }
  context.globalAlpha = 1
}

/** All at once: each dot for itself would be darker where it overlaps others. */
function fade(context: Context, opacity: number) {
  if (opacity >= 1) return
  context.save()
  context.resetTransform()
  context.globalCompositeOperation = 'destination-out'
  context.globalAlpha = 1 - opacity
  context.fillRect(0, 0, context.canvas.width, context.canvas.height)
  context.restore()
}

let body: Path2D | null = null

/** Fills the outline; what is painted next stays within it. On an opaque body it can do so without a clip, which is dear. */
function fillBody(
  context: Context,
  { x, y, scale, weight, back, belly }: ContourOverlay,
  opacity: number,
  clips: boolean,
) {
  body ??= new Path2D(VUZEZ_BODY_PATH)
  const { x1, y1, x2, y2 } = VUZEZ_BODY_GRADIENT
  const before = context.getTransform()
  context.translate(x, y)
  context.scale(scale, scale)
  const paint = context.createLinearGradient(x1, y1, x2, y2)
  paint.addColorStop(0, back)
  paint.addColorStop(1, belly)
  context.fillStyle = paint
  context.globalAlpha = weight * opacity
  context.fill(body)
  if (clips) context.clip(body)
  else context.globalCompositeOperation = 'source-atop'
  context.setTransform(before)
}

/** Empty, and as sharp as the screen. */
export function prepareCreatureCanvas(canvas: HTMLCanvasElement, size: number): Context | null {
  const context = canvas.getContext('2d')
  if (!context) return null
  const ratio = Math.min(devicePixelRatio || 1, 2)
  const side = Math.max(1, Math.round(size * ratio))
  if (canvas.width !== side) canvas.width = side
  if (canvas.height !== side) canvas.height = side
  context.setTransform(ratio, 0, 0, ratio, 0, 0)
  context.clearRect(0, 0, size, size)
  return context
}
