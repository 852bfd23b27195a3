/**
 * Light that falls through water in shafts: one small picture for each theme, which is stretched over the window. Colours are
 * mixed in OKLab, as the eye sees them.
 */
import { oklabToSrgb, srgbToOklab, type Triple as Colour } from '#renderer/foundation/page/look/colours.ts'

const clamp = (value: number) => Math.min(1, Math.max(0, value))

export function oklabMix(from: Colour, to: Colour, share: number): Colour {
  if (share <= 0) return from
  if (share >= 1) return to
  const [start, end] = [srgbToOklab(from), srgbToOklab(to)]
  const between = (axis: 0 | 1 | 2) => start[axis] + (end[axis] - start[axis]) * share
  return oklabToSrgb([between(0), between(1), between(2)])
}

/** From the water's colour to that of the brightest light. */
export function samplePalette(palette: readonly Colour[], position: number): Colour {
  const at = clamp(position) * (palette.length - 1)
  const index = Math.min(palette.length - 2, Math.floor(at))
  return oklabMix(palette[index]!, palette[index + 1]!, at - index)
}

export const DARK_WATER_PALETTE: readonly Colour[] = [
  [6, 19, 32],
  [10, 44, 74],
  [11, 84, 111],
  oklabMix([30, 143, 216], [21, 154, 159], 0.74),
  [187, 243, 232],
]
const LIGHT_WATER_PALETTE: readonly Colour[] = [
  [244, 247, 252],
  [234, 241, 251],
  [219, 233, 249],
  [199, 224, 245],
  [182, 226, 236],
  [255, 255, 255],
]

export type Theme = 'light' | 'dark'

/** `strength`: as bright as the faintest words above it allow. */
const waters = {
  light: { palette: LIGHT_WATER_PALETTE, reach: 0.72, strength: 0.86 * 0.7, fall: 0.5 },
  dark: { palette: DARK_WATER_PALETTE, reach: 0.74, strength: 0.88 * 0.35, fall: 0.55 },
}

/** Where each shaft stands, how wide it is and how bright. */
const shafts = [
  [0.81, 0.053, 0.33],
  [0.736, 0.024, 0.17],
  [0.94, 0.034, 0.16],
  [0.59, 0.03, 0.12],
  [0.38, 0.031, 0.08],
] as const

/** At a point of the unit square, from the upper left. */
export function lightShaftIntensity(x: number, y: number): number {
  const height = 1 - y
  const lean = x + 0.57 * y
  const glow = Math.exp(-2.6 * (lean - 0.82) ** 2)
  const surface = Math.exp(-10 * y)
  const across = lean + 0.008 * Math.sin(20 * lean + 3 * y)
  let lit = 0
  for (const [middle, width, share] of shafts)
    lit += share * Math.exp(-(((across - middle) / (width + 0.032 * y)) ** 2))
  const long = Math.sin(33 * x - 16 * y + 1.4 * Math.sin(12 * x))
  const short = Math.sin(83 * y + 2.5 * Math.sin(14 * x + 9 * y))
  const caustic = Math.exp(-4 * (long + 0.8 * short) ** 2)
  const base = 0.045 + 0.32 * height + 0.15 * height * glow
  return clamp(base + (0.22 + 0.78 * height) * lit + surface * glow * (0.055 + 0.15 * caustic))
}

/** So fine that no step of it shows. */
const RAMP_STEPS = 1024

const rampOf = (theme: Theme): readonly Colour[] =>
  Array.from({ length: RAMP_STEPS + 1 }, (_, step) => samplePalette(waters[theme].palette, step / RAMP_STEPS))

function renderRow({ data, width, height }: ImageData, row: number, theme: Theme, ramp: readonly Colour[]) {
  const { reach, strength, fall } = waters[theme]
  const y = (row + 0.5) / height
  const [aside, below] = [0.25 / width, 0.25 / height]
  const depth = Math.max(0, 1 - y) ** fall
  for (let column = 0; column < width; column++) {
    const x = (column + 0.5) / width
    const lit =
      (lightShaftIntensity(x - aside, y - below) +
        lightShaftIntensity(x + aside, y - below) +
        lightShaftIntensity(x - aside, y + below) +
        lightShaftIntensity(x + aside, y + below)) /
      4
    const alpha = depth * strength * (0.26 + 0.74 * clamp((lit - 0.04) * 1.45)) * 255
    data.set([...ramp[Math.round(lit * reach * RAMP_STEPS)]!, alpha], 4 * (row * width + column))
  }
}

const fields = new Map<Theme, Promise<string>>()

/** The address of the picture. It takes longer than a frame, so it is made row by row while the page has nothing else to do, and once. */
export function renderLightField(theme: Theme): Promise<string> {
  const known = fields.get(theme)
  if (known) return known
  const coming = new Promise<string>((done) => {
    const image = new ImageData(256, 144)
    const ramp = rampOf(theme)
    let row = 0
    requestIdleCallback(function renderSome(idle) {
      do renderRow(image, row++, theme, ramp)
      while (row < image.height && idle.timeRemaining() > 1)
      if (row < image.height) requestIdleCallback(renderSome)
      else done(addressOf(image))
    })
  })
  fields.set(theme, coming)
  return coming
}

function addressOf(image: ImageData): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: image.width, height: image.height })
  canvas.getContext('2d', { willReadFrequently: true })?.putImageData(image, 0, 0)
  return canvas.toDataURL()
}
