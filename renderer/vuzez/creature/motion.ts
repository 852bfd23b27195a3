/** Where each dot of the creature is at a time, and its colour. */
import { type ColorRamp, sampleColorRamp } from '#renderer/vuzez/look/ramp.ts'
import { clamp, DOTS, ease, lerp, VUZEZ_DOT_CLOUD } from './field.ts'
import { getGlyphForm } from './forms.ts'
import type { GlyphKind } from './glyphs.ts'
import { glyphSlotMotion } from './slotMotion.ts'

/** What the creature is to show. */
export interface CreaturePresence {
  /** Null: only its body. */
  glyph: GlyphKind | null
  /** Three small ones delegate when there are three or more. */
  agents: number
  /** Names what the colours say. A change fades over. */
  form: string
  /** Nobody is there: a muted body, and nothing else. */
  hollow: boolean
  /** When that began. */
  sinceMs: number
  /** Shows the finished picture, and holds it. */
  held: boolean
}

export interface DotField {
  /** x and y of each dot, within -0.94 and 0.94. */
  points: Float32Array
  /** Red, green and blue up to 255, and opacity up to 1, of each dot. */
  materials: Float32Array
  /** From 0, the body, to 1, the glyph. */
  morph: number
}

export const DONE_GLYPH_MS = 2600
const FORM_BLEND_MS = 560
/** The moment at which a glyph shows best what it is. */
const STILL_GLYPH_SECONDS = 1.25

/** From the cloud's measure to that of the field. */
export const BODY_SCALE = 1.9
const edge = 0.94

/** What a dot of the body is like while nothing moves. */
const bodies = VUZEZ_DOT_CLOUD.map(([x, y]) => {
  // The belly is lighter, and passes softly into the back.
  const belly = ease((y + 0.06) / 0.2) * ease((x + 0.3) / 0.24)
  const back = 0.58 + 0.16 * clamp((x + 0.45) / 0.9) + 0.03 * Math.cos(7 * y)
  return {
    ...{ x, y, belly, tail: clamp((-x - y + 0.1) / 0.65) },
    light: lerp(back, 0.8 + 0.08 * clamp((x + y) / 0.7), belly),
  }
})

/** Its glyph comes, holds, goes, and comes again. */
function morphAt(glyph: GlyphKind, seconds: number): number {
  if (glyph === 'done') return 1 - ease((seconds - 0.8) / 0.9)
  const cycle = (seconds + 1.7) % 8.4
  return ease(cycle / 1.7) * (1 - ease((cycle - 5.4) / 0.9))
}

const presenceKey = ({ glyph, agents, form, hollow, held }: CreaturePresence): string =>
  [form, glyph, agents >= 3, hollow, held].join()

/** Null too once a creature has celebrated for long enough. */
function glyphKindOfPresence({ glyph, hollow, sinceMs }: CreaturePresence, now: number): GlyphKind | null {
  const isOver = glyph === 'done' && now - sinceMs >= DONE_GLYPH_MS
  return hollow || isOver ? null : glyph
}

/** `since`: when the presence became what it is. A still field is the same at all times. */
function buildDotField(
  presence: CreaturePresence,
  ramp: ColorRamp,
  now: number,
  still: boolean,
  since: number,
): DotField {
  const { hollow, agents, sinceMs } = presence
  const glyph = glyphKindOfPresence(presence, now)
  const begun = glyph === 'done' ? sinceMs : since
  const seconds = Math.max(0, now - begun) / 1000
  const morph = glyph ? (still ? 1 : morphAt(glyph, seconds)) : 0
  const form = glyph && morph > 0 ? getGlyphForm(glyph, agents) : null
  const glyphSeconds = still ? STILL_GLYPH_SECONDS : seconds
  const clock = now / 1000
  const { sin } = Math

  const points = new Float32Array(DOTS * 2)
  const materials = new Float32Array(DOTS * 4)
  for (const [at, { x, y, belly, tail, light: resting }] of bodies.entries()) {
    let [px, py] = [BODY_SCALE * x, BODY_SCALE * y]
    let light = hollow ? 0.686 : resting
    let alpha = hollow ? lerp(0.56, 0.72, belly) : lerp(0.86, 0.94, belly)
    if (!still) {
      px += 0.008 * sin(0.75 * clock + 5 * y)
      py += 0.009 * sin(1.1 * clock + 4 * x) + 0.012 * tail * sin(1.55 * clock + 7 * x)
      if (!hollow) light = clamp(light + 0.022 * sin(9 * x - 5 * y - 1.1 * clock), 0.52, 0.92)
    }
    if (form) {
      // Not all at once, and not one side first
      const part = ease(1.25 * morph - (0.25 * (at % 97)) / 97)
      const slot = glyphSlotMotion(glyph!, form.slots[at]!, glyphSeconds)
      px = lerp(px, slot.x, part)
      py = lerp(py, slot.y, part)
      light = lerp(light, clamp(0.56 + 0.38 * slot.lit, 0.5, 0.93), part)
      alpha = lerp(alpha, clamp(0.42 + 0.56 * slot.fade), part)
    }
    points[at * 2] = clamp(px, -edge, edge)
    points[at * 2 + 1] = clamp(py, -edge, edge)
    materials.set(sampleColorRamp(ramp, (light - 0.5) / 0.43), at * 4)
    materials[at * 4 + 3] = alpha
  }
  return { points, materials, morph }
}

function blendDotFields(from: DotField, to: DotField, progress: number): DotField {
  const t = ease(progress)
  if (t >= 1) return to
  return {
    points: to.points.map((value, at) => lerp(from.points[at]!, value, t)),
    materials: to.materials.map((value, at) => lerp(from.materials[at]!, value, t)),
    morph: lerp(from.morph, to.morph, t),
  }
}

/** Carries a creature from one presence to the next without a jump. */
interface FormDriver {
  key: string | null
  /** When it took this key. */
  at: number
  /** What it comes from, while it does. */
  from: DotField | null
  last: DotField | null
}

export const newFormDriver = (): FormDriver => ({ key: null, at: 0, from: null, last: null })

/** The next picture. */
export function stepFormDriver(
  driver: FormDriver,
  presence: CreaturePresence,
  ramp: ColorRamp,
  now: number,
  still: boolean,
): DotField {
  const key = presenceKey(presence)
  if (key !== driver.key) Object.assign(driver, { key, at: now, from: driver.last })
  const target = buildDotField(presence, ramp, now, still || presence.held, driver.at)
  const passed = now - driver.at
  if (still || passed >= FORM_BLEND_MS) driver.from = null
  driver.last = driver.from ? blendDotFields(driver.from, target, passed / FORM_BLEND_MS) : target
  return driver.last
}
