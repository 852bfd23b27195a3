/** What the person chose about the look of the pages: the theme, and the record of everything else. */
import { useSyncExternalStore } from 'react'
import { isRecord, parseJson } from '#core/records/open.ts'
import { createSignal, type Off } from '#core/signal.ts'
import { changePref, followPref, PREF_PREFIX, readPref, writePref } from './prefs.ts'

export const SESSION_DENSITIES = ['comfortable', 'compact', 'focused'] as const
export const SESSION_WIDTHS = ['narrow', 'default', 'wide', 'fill'] as const
export const FONT_SIZES = [12, 13, 14, 15, 16, 17, 18] as const

export type ThemeMode = 'dark' | 'light'
export type ThemePreference = ThemeMode | 'system'

/** Colours of the person's own; null stands for that of the theme. */
export interface CustomPalette {
  preset: string | null
  background: string | null
  foreground: string | null
  accent: string | null
}

export interface AppearancePrefs {
  sessionDensity: (typeof SESSION_DENSITIES)[number]
  contrast: 'default' | 'strong'
  font: 'geist' | 'system'
  editorWordWrap: boolean
  fontSize: (typeof FONT_SIZES)[number]
  sessionWidth: (typeof SESSION_WIDTHS)[number]
  /** Null: as the system says. */
  screenReader: boolean | null
  custom: { [Mode in ThemeMode]?: CustomPalette }
}

export const APPEARANCE_DEFAULTS: AppearancePrefs = {
  sessionDensity: 'comfortable',
  contrast: 'default',
  font: 'geist',
  editorWordWrap: true,
  fontSize: 14,
  sessionWidth: 'default',
  screenReader: null,
  custom: {},
}

export const APPEARANCE_STORAGE_KEY = `${PREF_PREFIX}appearance`
export const THEME_STORAGE_KEY = `${PREF_PREFIX}theme`

// Appearance -----------------------------------------------------------------------------------------------------------

const appearanceChanged = createSignal()
export const subscribeAppearance = (listener: () => void): Off => appearanceChanged.on(listener)
export const notifyAppearanceListeners = () => appearanceChanged.tell()
followPref('appearance', notifyAppearanceListeners)

let lastRead: { text: string | null; prefs: AppearancePrefs } = { text: null, prefs: APPEARANCE_DEFAULTS }

/** The same record as long as nothing was changed. */
export function readAppearance(): AppearancePrefs {
  const text = readPref('appearance')
  if (text !== lastRead.text) lastRead = { text, prefs: parseAppearance(text) }
  return lastRead.prefs
}

export const useAppearance = (): AppearancePrefs => useSyncExternalStore(subscribeAppearance, readAppearance)

/** A palette that the patch gives as undefined is removed; that of the other mode stays. */
export function writeAppearance(patch: Partial<AppearancePrefs>): void {
  changePref('appearance', (text) => {
    const stored = parseAppearance(text)
    const custom = Object.fromEntries(
      Object.entries({ ...stored.custom, ...patch.custom }).filter(([, palette]) => palette !== undefined),
    )
    const isChosen = ([name, value]: [string, unknown]) =>
      name === 'custom'
        ? Object.keys(custom).length > 0
        : value !== undefined && value !== APPEARANCE_DEFAULTS[name as keyof AppearancePrefs]
    const chosen = Object.entries({ ...stored, ...patch, custom }).filter(isChosen)
    return chosen.length > 0 ? JSON.stringify(Object.fromEntries(chosen)) : null
  })
}

/** Each field for itself: what doesn't fit is as if it had never been chosen. */
function parseAppearance(text: string | null): AppearancePrefs {
  const stored = recordOf(parseJson(text))
  const oneOf = <Name extends keyof AppearancePrefs>(name: Name, values: readonly unknown[]): AppearancePrefs[Name] =>
    values.includes(stored[name]) ? (stored[name] as AppearancePrefs[Name]) : APPEARANCE_DEFAULTS[name]

  const custom: AppearancePrefs['custom'] = {}
  for (const mode of ['dark', 'light'] as const) {
    const palette = recordOf(stored['custom'])[mode]
    if (isRecord(palette)) custom[mode] = parsePalette(palette)
  }
  return {
    sessionDensity: oneOf('sessionDensity', SESSION_DENSITIES),
    contrast: oneOf('contrast', ['strong']),
    font: oneOf('font', ['system']),
    editorWordWrap: oneOf('editorWordWrap', [false]),
    fontSize: oneOf('fontSize', FONT_SIZES),
    sessionWidth: oneOf('sessionWidth', SESSION_WIDTHS),
    screenReader: oneOf('screenReader', [true, false]),
    custom,
  }
}

function parsePalette(stored: Record<string, unknown>): CustomPalette {
  const text = (name: keyof CustomPalette) => (typeof stored[name] === 'string' ? stored[name] : null)
  return {
    preset: text('preset'),
    background: text('background'),
    foreground: text('foreground'),
    accent: text('accent'),
  }
}

const recordOf = (value: unknown) => (isRecord(value) ? value : {})

// Theme ----------------------------------------------------------------------------------------------------------------

const themeChanged = createSignal()
export const subscribeTheme = (listener: () => void): Off => themeChanged.on(listener)
export const notifyThemeListeners = () => themeChanged.tell()
followPref('theme', notifyThemeListeners)

export function readThemePreference(): ThemePreference {
  const text = readPref('theme')
  return text === 'light' || text === 'dark' ? text : 'system'
}

export const writeThemePreference = (theme: ThemePreference): void =>
  writePref('theme', theme === 'system' ? null : theme)

export const useThemePreference = (): ThemePreference => useSyncExternalStore(subscribeTheme, readThemePreference)

// Screen readers -------------------------------------------------------------------------------------------------------

let assistiveTech = false

/** Whether a program that reads the screen runs on this computer, as far as the host knows. */
export const readAssistiveTech = (): boolean => assistiveTech

export function setAssistiveTech(runs: boolean): void {
  if (runs === assistiveTech) return
  assistiveTech = runs
  notifyAppearanceListeners()
}

/** What the person chose, or else what the system says. */
export const effectiveScreenReader = (choice: boolean | null, runs = assistiveTech): boolean => choice ?? runs

export const useScreenReader = (): boolean =>
  useSyncExternalStore(subscribeAppearance, () => effectiveScreenReader(readAppearance().screenReader))

/**
 * The `aria-live` of regions that change often, such as the status of a running turn. Somebody who has the screen read
 * out would hear nothing else.
 */
export const useCalmLive = (): 'off' | 'polite' => (useScreenReader() ? 'off' : 'polite')
