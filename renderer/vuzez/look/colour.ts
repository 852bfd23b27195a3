/**
 * The Vuzez has one colour: a character's, or one that the person has written. From it come the two pairs that all drawings
 * of the Vuzez use, one for each theme. Colours are mixed as plain bytes.
 */
import { contrastRatio } from '#renderer/foundation/page/look/colours.ts'
import { VuzezCharacters } from './characters.ts'

export type Rgb = readonly [red: number, green: number, blue: number]

export interface VuzezGradient {
  /** Of the character; or the written colour. */
  id: string
  light: readonly [start: string, end: string]
  dark: readonly [start: string, end: string]
}

export const toHex = (colour: Rgb): string => `#${colour.map((byte) => byte.toString(16).padStart(2, '0')).join('')}`

export function parseRgb(text: string, fallback: Rgb): Rgb {
  const digits = /^#?([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i.exec(text.trim())
  const numbers = digits ?? /^rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)/i.exec(text.trim())
  if (!numbers) return fallback
  const [red, green, blue] = numbers.slice(1).map((part) => Number.parseInt(part, digits ? 16 : 10))
  return [red!, green!, blue!]
}

export function mixRgb(a: Rgb, b: Rgb, t: number): Rgb {
  const mix = (at: 0 | 1 | 2) => Math.round(a[at] + (b[at] - a[at]) * t)
  return [mix(0), mix(1), mix(2)]
}

const hex = (number: number) => `#${number.toString(16).padStart(6, '0')}`

export const VUZEZ_CHARACTER_COLORS: readonly VuzezGradient[] = Object.entries(VuzezCharacters.characters).map(
  ([id, { light, dark }]) => ({ id, light: [hex(light[0]), hex(light[1])], dark: [hex(dark[0]), hex(dark[1])] }),
)

export const isCustomVuzezColor = (text: string): boolean => /^#[0-9a-f]{6}$/.test(text)

const white: Rgb = [255, 255, 255]
const black: Rgb = [0, 0, 0]
/** What it must stand out from. */
const LIGHT_REFERENCE_SURFACE: Rgb = [252, 253, 254]
const DARK_REFERENCE_SURFACE: Rgb = [15, 19, 28]

const contrast = (a: Rgb, b: Rgb) => contrastRatio(toHex(a), toHex(b))

/** Goes from one colour towards another in twenty steps, until it is as wanted. */
function stepUntil(start: Rgb, target: Rgb, isWanted: (colour: Rgb) => boolean): Rgb {
  for (let step = 0; step < 20; step++) {
    const colour = mixRgb(start, target, step / 20)
    if (isWanted(colour)) return colour
  }
  return target
}

/** Null: no colour that a Vuzez can have. */
export function resolveVuzezColor(text: string | null | undefined): VuzezGradient | null {
  const character = VUZEZ_CHARACTER_COLORS.find(({ id }) => id === text)
  if (character) return character
  if (!text || !isCustomVuzezColor(text)) return null

  const own = parseRgb(text, black)
  const onLight = (colour: Rgb) => contrast(colour, LIGHT_REFERENCE_SURFACE)
  const shaded = (start: Rgb) => stepUntil(start, black, (colour) => contrast(colour, start) >= 1.9)
  const light =
    onLight(own) > 5.5
      ? stepUntil(own, white, (colour) => onLight(colour) <= 5.5)
      : stepUntil(own, black, (colour) => onLight(colour) >= 2.6)
  const dark = stepUntil(own, white, (colour) => contrast(colour, DARK_REFERENCE_SURFACE) >= 5)
  return {
    id: text,
    light: [toHex(light), toHex(shaded(light))],
    dark: [toHex(dark), toHex(shaded(dark))],
  }
}
