/** How the pieces of a glyph move. */
import { clamp, ease, hypot, lerp, radians } from './field.ts'
import type { FormSlot } from './forms.ts'
import type { GlyphKind } from './glyphs.ts'

/**
 * motion.ts turns these into light and opacity. A fade of 0 still gives an opacity of 0.42, so no
 * dot vanishes.
 */
interface SlotMotion {
  x: number
  y: number
  /** How light, from 0 to 1. */
  lit: number
  /** How opaque, from 0 to 1. */
  fade: number
}

const { abs, cos, exp, floor, max, PI, sin, sqrt } = Math
/**
 * Climbs from 0 to just under 1 and drops back: fraction(0.42 * t) repeats every 1 / 0.42 = 2.4
 * seconds.
 */
const fraction = (value: number) => value - floor(value)
const at = (x: number, y: number, lit: number, fade: number): SlotMotion => ({ x, y, lit, fade })

function turned(x: number, y: number, angle: number, px: number, py: number, lit: number, fade: number): SlotMotion {
  const [dx, dy, c, s] = [x - px, y - py, cos(angle), sin(angle)]
  return at(px + dx * c - dy * s, py + dx * s + dy * c, lit, fade)
}

/**
 * Reckons the place afresh from the resting slot and t, so nothing adds up between pictures and
 * the shared slot stays unchanged.
 */
type Motion = (slot: FormSlot, t: number) => SlotMotion

/** `t`: seconds since the glyph began. */
const motions: Readonly<Record<GlyphKind, Motion>> = {
  thinking({ x, y, part, rim }, t) {
    if (part === 1) return at(x, y + 0.004 * sin(4.2 * t), 0.92, 0.95)
    if (part === 0) return at(x, y + 0.004 * sin(2.1 * t), 0.35 + 0.35 * rim, 0.78 + 0.22 * rim)
    const q = 0.5 + 0.5 * sin(4.2 * t - 0.65 * (part - 2))
    // Rays move straight away from the bulb's middle at (0, -0.14); the 1 keeps a dot in that very
    // spot from a division by zero.
    const push = (0.032 * q) / (hypot(x, y + 0.14) || 1)
    return at(x + x * push, y + (y + 0.14) * push, 0.88, 0.55 + 0.45 * q)
  },
  /** A light goes down the pages. */
  reading({ x, y, part, rim }, t) {
    const glow = exp(-(((y + 0.32 - 0.76 * fraction(0.42 * t)) * 7.5) ** 2))
    // The lift grows with the distance from the fold and is nothing at x = 0, so the two pages
    // don't tear apart there.
    const lift = (part === 1 ? -0.016 : 0.016) * sin(2.2 * t) * abs(x)
    return at(x, y + lift, 0.28 + 0.32 * rim + 0.45 * glow, 0.74 + 0.24 * rim)
  },
  /** The lines light up under the lens. */
  searching({ x, y, zone, part, rim }, t) {
    const [ox, oy] = [0.1 * sin(1.6 * t), 0.07 * sin(2.3 * t + 0.8)]
    if (part === 1) return at(x + ox, y + oy, zone === 2 ? 0.92 : 0.45 + 0.35 * rim, 0.9)
    // Brightest at 0.38 from the moving middle of the lens, which is along its rim, and weaker to
    // both sides.
    const near = exp(-(((hypot(x + 0.1 - ox, y + 0.1 - oy) - 0.38) * 4.5) ** 2))
    return at(x, y, lerp(0.22, 0.82, near), lerp(0.55, 0.92, near))
  },
  /** The line appears behind the pencil. */
  editing({ x, y, zone, part, rim }, t) {
    const way = fraction(0.45 * t)
    if (part === 1) {
      const lit = zone === 2 ? 0.92 : 0.38 + 0.36 * rim
      return at(x + 0.18 * (way - 0.5), y + 0.014 * sin(9 * t), lit, 0.86 + 0.14 * rim)
    }
    // With way at 0.5, the line is full up to 0.755 of its length and faint from 0.855 on.
    const written = ease((0.35 + 0.85 * way - clamp((x + 0.44) / 1.06) + 0.08) / 0.1)
    return at(x, y + 0.004 * sin(3 * t), 0.82, 0.45 + 0.55 * written)
  },
  executing({ x, y, zone, part, rim }, t) {
    if (part === 2) return at(x, y + 0.004 * sin(3.1 * t), 0.94, 0.98)
    const way = fraction(0.62 * t)
    // Turns from -10 to 10 degrees in 68% of the loop and back faster in the rest, so it ends
    // where it began.
    const degrees = way < 0.68 ? 20 * ease(way / 0.68) - 10 : lerp(10, -10, ease((way - 0.68) / 0.32))
    return turned(x, y, radians(degrees), 0.28, -0.28, zone === 1 ? 0.65 : 0.35 + 0.35 * rim, 0.8 + 0.2 * rim)
  },
  testing({ x, y, part, rim, u }, t) {
    if (part === 1) return at(x, y + 0.018 * sin(7 * x + 3.4 * t), 0.68 + 0.22 * rim, 0.8 + 0.2 * rim)
    if (part === 0) return at(x, y + 0.004 * sin(2.2 * t), 0.36 + 0.38 * rim, 0.8 + 0.2 * rim)
    // u starts each dot at another height, so they rise as a stream; the slot's own y isn't used.
    const way = fraction(0.65 * t + 2.1 * u)
    const drift = 0.03 * sin(8 * way + 5 * u)
    return at(0.6 * (x - 0.02) + drift, lerp(0.24, -0.78, way), 0.94, 0.95 * (1 - ease((way - 0.82) / 0.18)))
  },
  browsing({ x, y, part, rim }, t) {
    if (part === 0) return at(x, y + 0.004 * sin(1.8 * t), 0.45 + 0.35 * rim, 0.82 + 0.18 * rim)
    const angle = (part === 1 ? 0.5 : -0.5) + 0.2 * sin(1.45 * t)
    // 0.4096 is the globe's radius of 0.64, squared: at y = 0 and an angle of 0.5, x is 0.64 *
    // 0.479 = 0.307. The 0.01 keeps the root from a negative number near the poles.
    return at(sqrt(max(0.01, 0.4096 - y * y)) * sin(angle), y, 0.65, 0.88)
  },
  /** The pointer moves, presses, and waves go out from its tip. */
  computer({ x, y, part, rim }, t) {
    const way = fraction(0.55 * t)
    if (part === 2) {
      // The ripple sets out at 0.46 of the loop, just as the press below begins, and is widest
      // from 0.9 on.
      const out = clamp((way - 0.46) / 0.44)
      const scale = 0.88 + 0.58 * out
      const fade = way >= 0.46 ? (1 - 0.75 * out) * 0.95 : 0.3
      return at(-0.24 + (x + 0.24) * scale, -0.48 + (y + 0.48) * scale, 0.92, fade)
    }
    const nudge = part === 1 ? 0.036 * sin(2 * PI * way) : 0.004 * sin(2 * t)
    const press = way > 0.46 && way < 0.62 ? 0.03 : 0
    return at(x + nudge + 0.5 * press, y + 0.6 * nudge + press, 0.52 + 0.35 * rim, 0.84 + 0.16 * rim)
  },
  memory({ x, y, part, rim }, t) {
    const layer = max(0, part - 1)
    const q = 0.5 + 0.5 * sin(2.4 * t - 1.05 * layer)
    return at(x, y + 0.022 * sin(2.4 * t - 0.9 * layer), 0.35 + 0.42 * q + 0.2 * rim, 0.72 + 0.26 * q)
  },
  responding({ x, y, part, rim }, t) {
    if (part === 0) return at(x, y + 0.015 * sin(1.8 * t), 0.35 + 0.38 * rim, 0.76 + 0.22 * rim)
    return at(x, y - 0.08 * max(0, sin(4 * t - 0.95 * (part - 1))), 0.94, 0.98)
  },
  delegating({ x, y, zone, part, rim }, t) {
    // Undoes the sum made in glyphs.ts: part 6 gives who = 2, and as (6 - 1) % 2 is 1, it is a
    // tail and wags.
    const who = floor((part - 1) / 2)
    const wag = (part - 1) % 2 === 1 ? 0.036 * sin(5.2 * t + 1.8 * who) : 0
    const [dx, dy] = [0.032 * sin(1.7 * t + 1.9 * who), 0.022 * cos(2.1 * t + 1.6 * who) + wag]
    return at(x + dx, y + dy, zone > 0 ? 0.86 : 0.4 + 0.38 * rim, 0.82 + 0.18 * rim)
  },
  waiting({ x, y, part, rim }, t) {
    if (part === 3) {
      const side = x < 0 ? -1 : 1
      // side flips the sine, so the left and right waves swell in turn.
      const q = 0.45 + 0.55 * max(0, sin(5.2 * side * t))
      return at(x + 0.026 * side * q, y, 0.92, 0.55 + 0.45 * q)
    }
    const isClapper = part === 2
    // The clapper trails the bell by 0.45 / 5.2 = 0.087 seconds.
    const swing = sin(5.2 * t - (isClapper ? 0.45 : 0)) * (0.65 + 0.35 * sin(1.3 * t))
    const angle = radians(isClapper ? 14 : 10) * swing
    return turned(x, y, angle, 0, -0.58, isClapper ? 0.95 : 0.46 + 0.38 * rim, 0.84 + 0.16 * rim)
  },
  /** It pops up, and goes on breathing. */
  done({ x, y, rim }, t) {
    // Starts at 1.06; that bounce dies away and leaves a breath of 0.008 either way.
    const scale = 1 + 0.06 * exp(-2.2 * t) * cos(11 * t) + 0.008 * sin(5.5 * t)
    return at(scale * x, scale * y, 0.56 + 0.36 * rim, 0.88 + 0.12 * rim)
  },
}

export const glyphSlotMotion = (kind: GlyphKind, slot: FormSlot, t: number): SlotMotion => motions[kind](slot, t)
