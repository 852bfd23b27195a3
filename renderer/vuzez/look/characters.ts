/** The looks that a Vuzez can have. Colours are 24-bit numbers. */

type Pair = readonly [start: number, end: number]

interface VuzezCharacterMark {
  /** A closed curve on the body. */
  path: string
  /**
   * A 24-bit number like those of the pairs. `mark` makes it white unless it is given another, as
   * both marks of `lantern` are gold.
   */
  color: number
  opacity: number
}

/**
 * The list in colour.ts takes the key of a preset as its id, and writes `light` and `dark` as
 * "#rrggbb".
 */
interface VuzezCharacterPreset {
  direction: readonly [x: number, y: number]
  /**
   * The lighter colour stands first in both pairs. `ownRamp` in ramp.ts relies on it: by day it
   * puts the second on the back and the first on the belly.
   */
  light: Pair
  dark: Pair
  marks: readonly VuzezCharacterMark[]
}

const white = 0xfaf8f5
const gold = 0xd2a34e

/**
 * An ellipse around x, y as one closed path of four cubic curves, which starts at its right end.
 * Without `ry` it is a circle.
 */
function ellipse(x: number, y: number, rx: number, ry = rx): string {
  // With handles of this share of the radius a cubic curve comes very close to a quarter of an
  // ellipse. For `ellipse(-13, 1, 7, 4)` they are 3.8661 and 2.2092 long, so the first quarter is
  // "C-6 3.209 -9.134 5 -13 5".
  const [a, b] = [rx * 0.5523, ry * 0.5523]
  // Each row starts where the one before it ended, so their order matters: to the bottom, the
  // left, the top and back to the right, with y growing downwards.
  const quarters = [
    [x + rx, y + b, x + a, y + ry, x, y + ry],
    [x - a, y + ry, x - rx, y + b, x - rx, y],
    [x - rx, y - b, x - a, y - ry, x, y - ry],
    [x + a, y - ry, x + rx, y - b, x + rx, y],
  ]
  return `M${x + rx} ${y}${quarters.map((quarter) => `C${quarter.map((at) => Number(at.toFixed(3))).join(' ')}`).join('')}Z`
}

const mark = (path: string, opacity: number, color = white): VuzezCharacterMark => ({ path, color, opacity })

/**
 * The keys are ids: `resolveVuzezColor` finds a colour by them, and currentColour.ts falls back to
 * 'scout' by name. look.test.tsx holds their order.
 */
const characters = {
  scout: { direction: [0, 1], light: [0x1e8fd8, 0x0b48bb], dark: [0x3594d8, 0x2b70d5], marks: [] },
  patch: {
    ...{ direction: [-0.06, 0.97], light: [0x459ead, 0x1c687d], dark: [0x54bbc5, 0x24758e] },
    marks: [
      mark(ellipse(-13, 1, 7, 4), 0.75),
      mark(ellipse(-24, 6, 2.5, 2), 0.72),
      mark(ellipse(-30, 8, 1.6, 1.4), 0.72),
    ],
  },
  harbor: {
    ...{ direction: [0.24, 1.04], light: [0x657fca, 0x4057a7], dark: [0x7896df, 0x4a64bb] },
    marks: [mark('M-29 3C-21 2 -11 -1 -3 -7C-9 2 -19 6 -29 3Z', 0.72), mark(ellipse(-25, 8, 2.3, 1.8), 0.72)],
  },
  echo: {
    ...{ direction: [0.13, 1], light: [0x3186a8, 0x1c558d], dark: [0x439ebd, 0x245c99] },
    marks: [
      mark('M-33 2C-27 2 -19 1 -13 -2C-18 3 -25 5 -31 5C-32 4 -33 3 -33 2Z', 0.7),
      mark('M-30 8C-24 9 -17 8 -11 5C-16 10 -22 11 -28 11C-29 10 -30 9 -30 8Z', 0.7),
    ],
  },
  keel: {
    ...{ direction: [0.38, 1.05], light: [0x6577b3, 0x383f8c], dark: [0x768cc8, 0x414e9d] },
    marks: [
      mark('M-28 0C-20 0 -10 -2 -3 -7C-9 1 -19 4 -28 0Z', 0.72),
      mark('M-26 6C-21 6 -16 5 -12 3C-15 6 -18 8 -22 9C-24 8 -25 7 -26 6Z', 0.72),
    ],
  },
  lantern: {
    ...{ direction: [0.08, 0.98], light: [0x5684c0, 0x294595], dark: [0x6798d0, 0x3152a4] },
    marks: [
      mark('M-15 -6C-14 -2 -12 0 -8 0C-12 1 -14 3 -15 7C-16 3 -18 1 -22 0C-18 0 -16 -2 -15 -6Z', 1, gold),
      mark(ellipse(-25, 8, 2.1), 1, gold),
    ],
  },
  violet: { direction: [0, 1], light: [0x7c3aed, 0x5b21b6], dark: [0xa78bfa, 0x7c3aed], marks: [] },
  amber: { direction: [0, 1], light: [0xb45309, 0x92400e], dark: [0xfbbf24, 0xd97706], marks: [] },
} as const satisfies Record<string, VuzezCharacterPreset>

/** The order is that of every list of them. */
export const VuzezCharacters = {
  characters,
  colorways: {
    'deep-current': [0x258fba, 0x165c96],
    'reef-shift': [0x7d8cda, 0x5947aa],
    'night-signal': [0x67b4dc, 0x3375b5],
  },
} as const
