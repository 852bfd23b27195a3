/** From three colours to a whole theme, and whether one could read it. */
import type { CustomPalette, ThemeMode } from '#renderer/foundation/kept/appearance.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import {
  buttonColors,
  contrastRatio,
  ensureContrast,
  luminance,
  mixOklab as mix,
  normalizeHex,
  withAlpha,
} from './colours.ts'

export interface PaletteColours {
  background: string
  foreground: string
  accent: string
}

export type PaletteField = keyof PaletteColours

type Palette = Partial<CustomPalette> | null | undefined

/**
 * Written as normalizeHex gives them, in small letters with six digits, because resolved colours
 * are compared with these as plain text.
 */
export const BASE_PALETTES: Record<ThemeMode, PaletteColours> = {
  dark: { background: '#05070b', foreground: '#edf1f7', accent: '#94beff' },
  light: { background: '#f4f7fc', foreground: '#162230', accent: '#1552c6' },
}

const statuses = ['live', 'danger', 'attention'] as const

/** Where the colours of states begin, on a dark and on a light ground. */
export const STATUS_COLORS: Record<ThemeMode, Record<(typeof statuses)[number], string>> = {
  dark: { live: '#7fdfc8', danger: '#f4a8a0', attention: '#f0be82' },
  light: { live: '#146857', danger: '#a42531', attention: '#7b4b06' },
}

const fields: readonly PaletteField[] = ['background', 'foreground', 'accent']

const coloursOf = (colour: (field: PaletteField) => string): PaletteColours => ({
  background: colour('background'),
  foreground: colour('foreground'),
  accent: colour('accent'),
})

/**
 * What is missing, blank or no colour gives way silently to the theme's own. Whoever must report a
 * wrong entry has to look before this, as validatePalette does.
 */
export const resolvePalette = (mode: ThemeMode, palette: Palette): PaletteColours =>
  coloursOf((field) => normalizeHex(palette?.[field] ?? '') ?? BASE_PALETTES[mode][field])

/**
 * Compares the colours after resolving, so '#94BEFF' as the dark accent, or a palette of nulls,
 * doesn't count as custom.
 */
export function isCustomPalette(mode: ThemeMode, palette: Palette): boolean {
  const colours = resolvePalette(mode, palette)
  return fields.some((field) => colours[field] !== BASE_PALETTES[mode][field])
}

/** Which of the two sets a theme belongs to is seen by its colours, whatever it is called. */
const groundOf = ({ background, foreground }: PaletteColours): ThemeMode =>
  luminance(background) < luminance(foreground) ? 'dark' : 'light'

export type ThemeTokens = Record<`--${string}`, string>

/** The values that a theme gives to the tokens of the design. */
export function themeTokens(colours: PaletteColours): ThemeTokens {
  // The colours must have come through resolvePalette: `--selection` appends two digits for
  // opacity to the accent, which gives a valid colour only after six digits.
  const { background: surface, foreground: text, accent } = colours
  const ground = groundOf(colours)
  // The choice follows the ground, not the mode: a light background put into the dark theme gets
  // the values for light.
  const by = <Value>(dark: Value, light: Value) => (ground === 'dark' ? dark : light)
  const white = '#ffffff'

  // Begins with `weight` of the text and the rest of the surface, then goes back toward the full
  // text until the target is met. If even the text falls short, the text itself is the result.
  const readable = (target: number, weight: number) => ensureContrast(text, surface, text, { target, weight })
  // May go at most 45% of the way to the text, so a state keeps the larger part of its own colour.
  // It can therefore miss 4.6, which validatePalette finds out. Aiming a little above the required
  // 4.5 leaves room for rounding.
  const status = (name: (typeof statuses)[number]) =>
    ensureContrast(STATUS_COLORS[ground][name], surface, text, { target: 4.6, most: 0.45 })
  const { button, text: buttonText } = buttonColors(accent)
  const panel = by(mix(surface, text, 0.97), mix(surface, white, 0.2))
  const outside = by(mix(surface, text, 0.93), mix(surface, white, 0.25))
  const glass = by(mix(surface, text, 0.93), white)
  const live = status('live')
  const danger = status('danger')
  // The weights are shares of the surface and grow from top to bottom, so the accent fades until
  // the gradient ends in the bare surface.
  const water = by([0.92, 0.95, 0.98], [0.88, 0.93, 0.98]).map((weight) => mix(surface, accent, weight))

  return {
    '--outside': outside,
    '--surface': surface,
    '--panel': panel,
    '--sidebar': by(panel, mix(surface, accent, 0.96)),
    '--text': text,
    '--muted': readable(4.6, by(0.72, 0.74)),
    '--subagent': readable(4.8, 0.8),
    '--disabled': mix(text, surface, 0.52),
    '--line': mix(surface, text, by(0.82, 0.84)),
    '--accent': accent,
    '--button': button,
    '--button-text': buttonText,
    '--attention': status('attention'),
    '--hover': mix(surface, text, by(0.87, 0.92)),
    '--selected': mix(mix(surface, text, by(0.91, 0.88)), accent, 0.88),
    '--live': live,
    '--live-peak': mix(live, text, 0.35),
    '--danger': danger,
    '--border-strong': mix(surface, text, by(0.48, 0.56)),
    '--ocean-depth': mix(surface, accent, 0.94),
    '--diff-add': mix(surface, live, by(0.82, 0.84)),
    '--diff-remove': mix(surface, danger, by(0.82, 0.84)),
    '--selection': `${accent}47`,
    '--water': `linear-gradient(180deg, ${water[0]} 0%, ${water[1]} 36%, ${water[2]} 74%, ${surface} 100%)`,
    '--surface-light': by(
      `radial-gradient(ellipse at 52% 0%, ${withAlpha(accent, 0.18)} 0%, ${withAlpha(accent, 0.06)} 46%, ${withAlpha(accent, 0)} 76%)`,
      `radial-gradient(ellipse at 52% 0%, ${withAlpha(white, 0.9)} 0%, ${withAlpha(white, 0.32)} 42%, ${withAlpha(white, 0)} 74%)`,
    ),
    '--glass-clear-fill': withAlpha(glass, by(0.42, 0.48)),
    '--glass-frosted-fill': withAlpha(glass, by(0.64, 0.72)),
    '--glass-solid-fill': glass,
    '--glass-border': withAlpha(text, by(0.1, 0.11)),
    '--glass-highlight': withAlpha(white, by(0.16, 0.88)),
    '--sheet-fill': withAlpha(panel, by(0.8, 0.92)),
    '--sheet-border': withAlpha(text, by(0.075, 0.09)),
    '--card-fill': by(withAlpha(text, 0.04), mix(surface, white, 0.15)),
    '--card-border': withAlpha(text, by(0.095, 0.1)),
  }
}

type Contrast = 'text' | 'muted' | 'accent' | 'button' | 'focus'

export interface PaletteProblem {
  code: 'invalid_hex' | 'status_contrast' | `${Contrast}_contrast`
  messageKey: TextKey
  ratio?: number
  required?: number
  /** For the message. */
  vars?: { ratio: number }
}

export interface PaletteCheck {
  valid: boolean
  errors: PaletteProblem[]
  warnings: PaletteProblem[]
  /** Null unless it is valid. */
  tokens: ThemeTokens | null
  ratios: Record<Contrast | (typeof statuses)[number], number> | null
}

/**
 * The order of the names is the order of the errors, and tryPaletteColor shows just the first of
 * them.
 */
const needed: Record<Contrast, number> = { text: 4.5, muted: 4.5, accent: 4.5, button: 4.5, focus: 3 }
const neededByStatus = 4.5

export function validatePalette(mode: ThemeMode, palette: Palette): PaletteCheck {
  // Has to run before the colours are resolved, or '#12345' would be replaced by the theme's
  // colour and pass. Blank and null are no mistakes: they ask for that colour.
  if (fields.some((field) => palette?.[field]?.trim() && !normalizeHex(palette[field]))) {
    const error: PaletteProblem = { code: 'invalid_hex', messageKey: 'settings.appearance.error.invalid_hex' }
    return { valid: false, errors: [error], warnings: [], tokens: null, ratios: null }
  }
  const colours = resolvePalette(mode, palette)
  const tokens = themeTokens(colours)
  // Takes the names of tokens without their dashes, the ground first. It measures the finished
  // tokens, so muted text and states count as they will be shown, after their adjustment.
  const on = (surface: string, colour: string) => contrastRatio(tokens[`--${colour}`]!, tokens[`--${surface}`]!)
  // The button is measured against its own words, not against the surface. Focus takes the worse
  // of surface and panel, as its accent has to be seen on both.
  const ratios = {
    text: on('surface', 'text'),
    muted: on('surface', 'muted'),
    accent: on('surface', 'accent'),
    button: on('button', 'button-text'),
    focus: Math.min(on('surface', 'accent'), on('panel', 'accent')),
    live: on('surface', 'live'),
    danger: on('surface', 'danger'),
    attention: on('surface', 'attention'),
  }

  const errors: PaletteProblem[] = (Object.keys(needed) as Contrast[])
    .filter((name) => ratios[name] < needed[name])
    .map((name) => ({
      code: `${name}_contrast`,
      messageKey: `settings.appearance.error.${name}_contrast`,
      ratio: ratios[name],
      required: needed[name],
      vars: { ratio: Math.round(ratios[name] * 100) / 100 },
    }))
  // The three states give one error between them, with the ratio of the worst.
  const lowest = Math.min(...statuses.map((name) => ratios[name]))
  const messageKey = 'settings.appearance.error.status_contrast'
  if (lowest < neededByStatus) {
    errors.push({ code: 'status_contrast', messageKey, ratio: lowest, required: neededByStatus })
  }

  // Looks at the states as they were before themeTokens moved them. If one of them was too weak
  // but all pass now, that is worth a warning; if one still fails, the error above says so
  // instead.
  const plain = Object.values(STATUS_COLORS[groundOf(colours)])
  const isAdjusted = plain.some((colour) => contrastRatio(colour, colours.background) < neededByStatus)
  const warnings: PaletteProblem[] =
    lowest >= neededByStatus && isAdjusted
      ? [{ code: 'status_contrast', messageKey: 'settings.appearance.warn.status_adjusted' }]
      : []
  const valid = errors.length === 0
  // The ratios stay even when the palette is refused; the tokens don't, so a caller can't apply
  // them by mistake.
  return { valid, errors, warnings, tokens: valid ? tokens : null, ratios }
}

export type TriedColour =
  | { accepted: false; colours: PaletteColours; error: PaletteProblem }
  | {
      accepted: true
      colours: PaletteColours
      /** To be stored. Without one the theme is that of the application again. */
      palette: CustomPalette | undefined
      warning: PaletteProblem | null
    }

/** Whether a colour may be put in place of the one that is there. */
export function tryPaletteColor(
  mode: ThemeMode,
  current: PaletteColours,
  field: PaletteField,
  value: string,
): TriedColour {
  // Holds the value as typed. A refusal hands it back unchanged, while an accepted one comes back
  // normalized: 'A00' becomes '#aa0000'.
  const tried = { ...current, [field]: value }
  const { valid, errors, warnings } = validatePalette(mode, tried)
  // There is at least one error here, because `valid` means that the list is empty.
  if (!valid) return { accepted: false, colours: tried, error: errors[0]! }
  const colours = resolvePalette(mode, tried)
  // Null for a colour equal to the theme's, so that what is kept holds the differences alone.
  const own = (name: PaletteField) => (colours[name] === BASE_PALETTES[mode][name] ? null : colours[name])
  const palette = isCustomPalette(mode, colours)
    ? { preset: null, background: own('background'), foreground: own('foreground'), accent: own('accent') }
    : undefined
  return { accepted: true, colours, palette, warning: warnings[0] ?? null }
}
