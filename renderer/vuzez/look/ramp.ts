/** Three colours, from the shaded back to the lit belly, with which the dots of the creature are tinted. */
import { DesignTokens } from '#renderer/kit/styled/designTokens.ts'
import { mixRgb, parseRgb, type Rgb, resolveVuzezColor, VUZEZ_CHARACTER_COLORS } from './colour.ts'

export type VuzezColorFamily = 'blue' | 'seafoam' | 'gold' | 'amber' | 'violet' | 'rose'
export type ColorRamp = readonly [Rgb, Rgb, Rgb]

interface VuzezThemeColors {
  foreground: Rgb
  accent: Rgb
  primary: Rgb
  ombreRise: Rgb
  live: Rgb
  livePeak: Rgb
  attention: Rgb
  danger: Rgb
  violet: readonly [start: Rgb, end: Rgb]
}

/**
 * Every other value counts as dark, as does a missing one.
 */
export const isLightTheme = (): boolean => document.documentElement.dataset['theme'] === 'light'

const black: Rgb = [0, 0, 0]
/**
 * Colours by the text they were painted from. All calls share it and nothing is taken out, so each
 * text is painted and read back once.
 */
const seen = new Map<string, Rgb>()
let probe: OffscreenCanvasRenderingContext2D | null = null

/** Style sheets mix colours: only the browser knows what comes out. */
function mixedColour(text: string): Rgb {
  const known = seen.get(text)
  if (known) return known
  // Made at the first mixed colour and then kept. Without a context the answer is black, which is
  // not remembered, so the next call tries again.
  probe ??= new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
  if (!probe) return black
  probe.fillStyle = text
  probe.fillRect(0, 0, 1, 1)
  // Four bytes come back; the fourth, alpha, is dropped.
  const [red, green, blue] = probe.getImageData(0, 0, 1, 1).data
  const colour: Rgb = [red!, green!, blue!]
  seen.set(text, colour)
  return colour
}

/** As they are on the page now, where a canvas of it is given. The creature is a mark, so it takes the inks of marks. */
function readVuzezThemeColors(light: boolean, canvas?: Element | null): VuzezThemeColors {
  const tokens = DesignTokens.colors[light ? 'light' : 'dark']
  // Without a canvas no style is read, and every colour comes from the design tokens.
  const style = canvas && getComputedStyle(canvas)
  const colour = (name: string, token: string): Rgb => {
    const text = style?.getPropertyValue(name).trim()
    if (!text) return parseRgb(token, black)
    // A bracket means a function such as `color-mix()`, which has to be painted to be known. Other
    // text is parsed directly, and what cannot be parsed, such as a colour name, gives way to the
    // token.
    return text.includes('(') ? mixedColour(text) : parseRgb(text, parseRgb(token, black))
  }
  // `violet` stands further down in this module. That works because it is read when this function
  // is called, not while the module loads. It comes from the characters, not from the page.
  const [start, end] = violet[light ? 'light' : 'dark']
  return {
    foreground: colour('--text', tokens.foreground),
    accent: colour('--accent', tokens.accent),
    primary: colour('--button', tokens.primary),
    ombreRise: colour('--ombre-rise', DesignTokens.ombre.rise),
    live: colour('--live-mark', tokens.live),
    livePeak: colour('--live-peak', tokens.live_peak),
    attention: colour('--attention-mark', tokens.attention),
    danger: colour('--danger-mark', tokens.danger),
    violet: [parseRgb(start, black), parseRgb(end, black)],
  }
}

/** By day dark to light from back to belly, by night light that grows. */
const ownRamp = ([start, end]: readonly [Rgb, Rgb], { foreground }: VuzezThemeColors, light: boolean): ColorRamp =>
  light ? [mixRgb(end, foreground, 0.24), end, start] : [end, start, mixRgb(start, foreground, 0.65)]

/**
 * The order is from back to belly in both themes. By day the strongest colour lies on the back; by
 * night the colours move towards the foreground as they near the belly.
 */
function familyRamp(family: VuzezColorFamily, colours: VuzezThemeColors, light: boolean): ColorRamp {
  const { foreground, accent, primary, ombreRise, live, livePeak, attention, danger, violet } = colours
  // Builds a ramp from one colour and two shares of the foreground. By day the colour itself is in
  // the middle, by night on the back: `gold` by night is the colour, then 36% and then 76% of the
  // way to the foreground.
  const lit = (colour: Rgb, dark: number, bright: number): ColorRamp => {
    const to = (part: number) => mixRgb(colour, foreground, part)
    return light ? [to(dark), colour, to(bright)] : [colour, to(dark), to(bright)]
  }
  switch (family) {
    case 'blue':
      return light ? [primary, accent, ombreRise] : [ombreRise, accent, mixRgb(accent, foreground, 0.72)]
    case 'seafoam':
      return light ? [livePeak, live, mixRgb(live, accent, 0.14)] : [live, mixRgb(live, livePeak, 0.45), livePeak]
    case 'gold':
      return light ? lit(attention, 0.26, 0.08) : lit(attention, 0.36, 0.76)
    case 'amber':
      // By day the same as `gold`; by night it stays closer to its own colour.
      return light ? lit(attention, 0.26, 0.08) : lit(attention, 0.24, 0.64)
    case 'violet':
      return ownRamp(violet, colours, light)
    case 'rose':
      return light ? lit(danger, 0.24, 0.06) : lit(danger, 0.32, 0.72)
  }
}

/**
 * The character must exist: `FAMILY_INKS` reads its colours while the module loads, which would
 * fail without it.
 */
const violet = VUZEZ_CHARACTER_COLORS.find(({ id }) => id === 'violet')!

/** For icons beside dots of that family. */
export const FAMILY_INKS: Readonly<Record<VuzezColorFamily, string>> = {
  blue: 'var(--accent)',
  seafoam: 'var(--live-mark)',
  gold: 'var(--attention-mark)',
  amber: 'var(--attention-mark)',
  violet: `light-dark(${violet.light[1]}, ${violet.dark[0]})`,
  rose: 'var(--danger-mark)',
}

/** Null for what is no colour of a Vuzez. */
function customColorRamp(text: string | null, colours: VuzezThemeColors, light: boolean): ColorRamp | null {
  // Takes the id of a character or "#rrggbb" in lower case. Null and other names give no pair, and
  // so no ramp.
  const pair = resolveVuzezColor(text)?.[light ? 'light' : 'dark']
  return pair ? ownRamp([parseRgb(pair[0], colours.accent), parseRgb(pair[1], colours.primary)], colours, light) : null
}

/**
 * Names that can stand for a family, among them ones that no character has, such as 'teal' and
 * 'purple'. The name 'gold' leads to the amber family.
 */
const families: Record<string, VuzezColorFamily> = {
  ...{ patch: 'seafoam', teal: 'seafoam', seafoam: 'seafoam', violet: 'violet', purple: 'violet' },
  ...{ amber: 'amber', gold: 'amber' },
}

/**
 * `hasOwn` keeps out what every object inherits, such as 'constructor'. An unknown or missing name
 * gives blue.
 */
const colorFamilyOf = (name: string | null | undefined): VuzezColorFamily =>
  (name && Object.hasOwn(families, name) && families[name]) || 'blue'

interface RampChoice {
  /** Goes before the colour. */
  family: VuzezColorFamily | null
  lightTheme: boolean
  /**
   * The id of a character, "#rrggbb" in lower case, or a name from `families`.
   */
  restColor?: string | null
  /**
   * The element whose computed style gives the colours of the page.
   */
  canvas?: Element | null
}

/**
 * A family settles it at once. Otherwise the text is tried as a Vuzez colour, then as the name of
 * a family: 'scout' gives its own pair, 'teal' gives seafoam, and null gives blue.
 */
export function buildColorRamp({ family, lightTheme, restColor = null, canvas = null }: RampChoice): ColorRamp {
  const colours = readVuzezThemeColors(lightTheme, canvas)
  const own = family ? null : customColorRamp(restColor, colours, lightTheme)
  return own ?? familyRamp(family ?? colorFamilyOf(restColor), colours, lightTheme)
}

export function sampleColorRamp([first, middle, last]: ColorRamp, t: number): Rgb {
  // Stretched to 0 to 2, so that the whole part picks the half: 0.25 becomes 0.5, midway between
  // the first colour and the middle one.
  const at = Math.min(1, Math.max(0, t)) * 2
  return at < 1 ? mixRgb(first, middle, at) : mixRgb(middle, last, at - 1)
}
