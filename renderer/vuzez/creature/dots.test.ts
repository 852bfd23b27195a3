/*
 * Checks the geometry under the creatures without drawing anything: the distance functions, the
 * cloud of dots, the slots of each glyph and the movement between forms. The movement tests step a
 * driver by hand with times of their own, so no clock or canvas is needed. They share one ramp and
 * a resting presence, which each test spreads and changes.
 */
import { expect, test } from 'vitest'
import { buildColorRamp } from '#renderer/vuzez/look/ramp.ts'
import { DOTS, sdArc, sdCapsule, sdPolygon, sdSmoothUnion, VUZEZ_DOT_CLOUD } from './field.ts'
import { getGlyphForm } from './forms.ts'
import type { GlyphKind } from './glyphs.ts'
import { type CreaturePresence, type DotField, newFormDriver, stepFormDriver } from './motion.ts'

const ramp = buildColorRamp({ family: 'blue', lightTheme: false })
const resting: CreaturePresence = {
  ...{ glyph: null, agents: 0, form: 'rest', hollow: false, sinceMs: 0, held: false },
}

/**
 * Written out by hand: the type rejects a wrong name but doesn't notice one that is absent, so a
 * new glyph has to be added here to be tested.
 */
const glyphs: GlyphKind[] = [
  ...(['thinking', 'reading', 'searching', 'editing', 'executing', 'testing', 'browsing', 'computer'] as const),
  ...(['memory', 'responding', 'delegating', 'waiting', 'done'] as const),
]

test('distances are exact where shapes depend on it', () => {
  const square = [
    [-1, -1],
    [1, -1],
    [1, 1],
    [-1, 1],
  ] as const
  // The middle lies 1 from each side, and inside is negative.
  expect(sdPolygon(0, 0, square)).toBe(-1)
  expect(sdPolygon(1, 0.5, square)).toBeCloseTo(0)
  // Both ends are the same point, so this is a circle of radius 1: the distance is 5 - 1 = 4. It
  // also covers the length of 0, by which sdCapsule must not divide.
  expect(sdCapsule(3, 4, 0, 0, 0, 0, 1)).toBe(4)
  // Equal distances give h = 0.5, so the fillet takes 0.2 × 0.25 = 0.05 off 0.3.
  expect(sdSmoothUnion(0.3, 0.3, 0.2)).toBeCloseTo(0.25)
  // The point is at 90 degrees, the very end of a span of 180 around 0, and still counts as within
  // it.
  expect(sdArc(0, 1, 0, 0, 1, 0.1, 0, 180)).toBeCloseTo(-0.1)
  expect(sdArc(-1, 0, 0, 0, 1, 0.1, 180, 20)).toBeCloseTo(-0.1)
})

test('the dots of the body keep their distance, and the first of them lie all over it', () => {
  const closest = (count: number) => {
    let least = 1
    for (const [at, [x, y]] of VUZEZ_DOT_CLOUD.slice(0, count).entries()) {
      for (const [u, v] of VUZEZ_DOT_CLOUD.slice(0, at)) least = Math.min(least, Math.hypot(x - u, y - v))
    }
    return least
  }
  expect(DOTS).toBe(980)
  // Beginnings of the cloud matter by themselves, because drawing may paint only the first part of
  // the dots, enlarged: a part of 0.3 is the first 294 of 980.
  expect(closest(10)).toBeGreaterThan(0.24)
  expect(closest(100)).toBeGreaterThan(0.053)
  expect(closest(DOTS)).toBeGreaterThanOrEqual(0.014694)
})

test.each(glyphs)('every dot has a place of its own in "%s", at any time', (glyph) => {
  for (const agents of glyph === 'delegating' ? [2, 3] : [0]) {
    const { slots } = getGlyphForm(glyph, agents)
    // As many different `u` as slots means that no two slots share one.
    expect([slots.length, new Set(slots.map(({ u }) => u)).size]).toEqual([DOTS, DOTS])
    // Asks for the very same array, not just an equal one, so a form mustn't be built anew on each
    // call.
    expect(getGlyphForm(glyph, agents).slots).toBe(slots)
  }
  const driver = newFormDriver()
  for (let now = 0; now < 9000; now += 450) {
    const { points, materials } = stepFormDriver(driver, { ...resting, glyph, form: glyph }, ramp, now, false)
    expect([...points, ...materials].every(Number.isFinite)).toBe(true)
    // Large creatures are drawn at 0.92 of half the canvas, so 0.94 ends at about 0.86 of the way
    // to the edge and leaves room for the dots' own size.
    expect(Math.max(...points.map(Math.abs))).toBeLessThanOrEqual(0.94001)
  }
})

test('nothing jumps when it does something else, not even in the middle of a change', () => {
  const driver = newFormDriver()
  const frame = 1000 / 15
  // Time and the last field outlive each call of farthest(), so the first picture of a new
  // presence is compared with the last of the old one. That is where a jump would show.
  let now = 0
  let last: DotField | null = null
  const farthest = (presence: CreaturePresence, frames: number) => {
    let most = 0
    for (let at = 0; at < frames; at++, now += frame) {
      const field = stepFormDriver(driver, presence, ramp, now, false)
      if (last)
        for (const [axis, value] of field.points.entries()) most = Math.max(most, Math.abs(value - last.points[axis]!))
      // Works only if each step hands out its own points: an array used again would be compared
      // with itself and give 0.
      last = field
    }
    return most
  }
  // Across the whole creature in half a second, at the most
  const fastest = 0.4
  expect(farthest(resting, 10)).toBeLessThan(0.01)
  expect(farthest({ ...resting, glyph: 'reading', form: 'reading' }, 4)).toBeLessThan(fastest)
  // Begins after only 4 pictures of reading, about 267 ms, to catch a change that starts within
  // another.
  expect(farthest({ ...resting, glyph: 'searching', form: 'searching' }, 4)).toBeLessThan(fastest)
  expect(farthest({ ...resting, glyph: 'searching', form: 'searching', held: true }, 12)).toBeLessThan(fastest)
  // Once the hold has settled, the dots must stand exactly still, since the clock then stops
  // drawing them.
  expect(farthest({ ...resting, glyph: 'searching', form: 'searching', held: true }, 5)).toBe(0)
})
