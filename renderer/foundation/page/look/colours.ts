/**
 * Reckoning with colours: "#" and six hexadecimal digits. They are mixed in OKLab, where a step looks equally large
 * everywhere, and compared as WCAG 2 does. What is no colour does no harm: it counts as black.
 */
export type Triple = readonly [number, number, number]

export function normalizeHex(text: string): string | null {
  const digits = text.trim().replace(/^#/, '').toLowerCase()
  if (/^[0-9a-f]{6}$/.test(digits)) return `#${digits}`
  return /^[0-9a-f]{3}$/.test(digits) ? `#${digits.replace(/./g, '$&$&')}` : null
}

function channelsOf(colour: string): Triple | null {
  const hex = normalizeHex(colour)
  if (!hex) return null
  const channel = (at: number) => Number.parseInt(hex.slice(at, at + 2), 16)
  return [channel(1), channel(3), channel(5)]
}

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

const srgbToLinear = (channel: number) => {
  const part = channel / 255
  return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
}

const linearToSrgb = (light: number) => {
  const part = clamp(light, 0, 1)
  return 255 * (part <= 0.0031308 ? part * 12.92 : 1.055 * part ** (1 / 2.4) - 0.055)
}

const times = (rows: readonly Triple[], [x, y, z]: Triple): Triple =>
  rows.map(([a, b, c]) => a * x + b * y + c * z) as unknown as Triple

const lightToCones: readonly Triple[] = [
  [0.4122214708, 0.5363325363, 0.0514459929],
  [0.2119034982, 0.6806995451, 0.1073969566],
  [0.0883024619, 0.2817188376, 0.6299787005],
]
const conesToLab: readonly Triple[] = [
  [0.2104542553, 0.793617785, -0.0040720468],
  [1.9779984951, -2.428592205, 0.4505937099],
  [0.0259040371, 0.7827717662, -0.808675766],
]
const labToCones: readonly Triple[] = [
  [1, 0.3963377774, 0.2158037573],
  [1, -0.1055613458, -0.0638541728],
  [1, -0.0894841775, -1.291485548],
]
const conesToLight: readonly Triple[] = [
  [4.0767416621, -3.3077115913, 0.2309699292],
  [-1.2684380046, 2.6097574011, -0.3413193965],
  [-0.0041960863, -0.7034186147, 1.707614701],
]

const each = (triple: Triple, change: (value: number) => number): Triple => [
  change(triple[0]),
  change(triple[1]),
  change(triple[2]),
]

/** Of red, green and blue up to 255: lightness, then the two axes of colour. */
export const srgbToOklab = (channels: Triple): Triple =>
  times(conesToLab, each(times(lightToCones, each(channels, srgbToLinear)), Math.cbrt))

export const oklabToSrgb = (lab: Triple): Triple =>
  each(
    times(
      conesToLight,
      each(times(labToCones, lab), (cone) => cone ** 3),
    ),
    linearToSrgb,
  )

function labOf(colour: string): Triple | null {
  const channels = channelsOf(colour)
  return channels && srgbToOklab(channels)
}

const fromLab = (lab: Triple): string =>
  `#${oklabToSrgb(lab)
    .map((channel) => Math.round(channel).toString(16).padStart(2, '0'))
    .join('')}`

/** `weight` of the first colour, the rest of the second. */
export function mixOklab(first: string, second: string, weight: number): string {
  const [one, two] = [labOf(first), labOf(second)]
  if (!one || !two) return first
  const part = clamp(weight, 0, 1)
  const mix = (at: 0 | 1 | 2) => part * one[at] + (1 - part) * two[at]
  return fromLab([mix(0), mix(1), mix(2)])
}

export function withAlpha(colour: string, alpha: number): string {
  return `rgb(${(channelsOf(colour) ?? [0, 0, 0]).join(' ')} / ${alpha})`
}

export function luminance(colour: string): number {
  const channels = channelsOf(colour)
  if (!channels) return 0
  const [red, green, blue] = each(channels, srgbToLinear)
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

export function contrastRatio(first: string, second: string): number {
  const [one, two] = [luminance(first), luminance(second)]
  return (Math.max(one, two) + 0.05) / (Math.min(one, two) + 0.05)
}

/** Halves the way between `fails` and `holds` until they all but meet; answers the last that holds. */
function bisect(steps: number, fails: number, holds: number, test: (value: number) => boolean): number {
  let [no, yes] = [fails, holds]
  for (let step = 0; step < steps; step++) {
    const middle = (no + yes) / 2
    if (test(middle)) yes = middle
    else no = middle
  }
  return yes
}

export interface ContrastOptions {
  target: number
  /** How much of the colour is left before anything else; the rest is the surface. */
  weight?: number
  /** How much of the way it may go. */
  most?: number
}

/** Moves a colour toward another until it stands out from the surface, and no further. */
export function ensureContrast(
  colour: string,
  surface: string,
  toward: string,
  { target, weight = 1, most = 1 }: ContrastOptions,
): string {
  const start = weight < 1 ? mixOklab(colour, surface, weight) : colour
  const moved = (shift: number) => mixOklab(start, toward, 1 - shift)
  const standsOut = (candidate: string) => contrastRatio(candidate, surface) >= target
  return standsOut(start) ? start : moved(bisect(16, 0, most, (shift) => standsOut(moved(shift))))
}

const white = '#ffffff'

/** A button in the accent's colour, dark enough for white words. */
export function buttonColors(accent: string): { button: string; text: string } {
  const lab = labOf(accent)
  if (!lab || contrastRatio(white, accent) >= 4.5) return { button: accent, text: white }
  const [light, a, b] = lab
  const darkest = 0.05
  let button = fromLab([darkest, a * 0.65, b * 0.65])
  bisect(18, light, darkest, (lightness) => {
    const chroma = light === 0 ? 1 : Math.min(1, lightness / light)
    const candidate = fromLab([lightness, a * chroma, b * chroma])
    const isReadable = contrastRatio(white, candidate) >= 4.7
    if (isReadable) button = candidate
    return isReadable
  })
  return { button, text: white }
}
