/** Shows the person's choices on the page: attributes of its root, and one style sheet. */
import type { Off } from '#core/signal.ts'
import {
  APPEARANCE_DEFAULTS,
  effectiveScreenReader,
  readAppearance,
  readThemePreference,
  subscribeAppearance,
  subscribeTheme,
  type ThemeMode,
} from '#renderer/foundation/kept/appearance.ts'
import { followLightScheme, prefersLightScheme } from '#renderer/foundation/page/media.ts'
import { installStillMotion } from './stillMotion.ts'
import { buildAppearanceCss } from './styleSheet.ts'

/**
 * The id by which writeStyles finds its element again, so that repeated calls rewrite one style
 * element instead of adding more.
 */
export const APPEARANCE_STYLE_ID = 'vl-appearance'

/** `public/theme.js` says the same before the first picture is drawn. */
export function resolveThemeMode(choice: string | null, prefersLight: boolean): ThemeMode {
  // The kept choice may be null or some other text. Whatever is neither 'light' nor 'dark' leaves
  // it to the system.
  if (choice === 'light' || choice === 'dark') return choice
  return prefersLight ? 'light' : 'dark'
}

export function applyAppearance(
  page: Document | undefined = globalThis.document,
  prefersLight = prefersLightScheme(),
): ThemeMode {
  const prefs = readAppearance()
  const mode = resolveThemeMode(readThemePreference(), prefersLight)
  if (!page) return mode
  writeStyles(page, buildAppearanceCss(prefs, mode))

  const { contrast, font, fontSize, sessionWidth, screenReader } = prefs
  // A value is either the text to write or false. False takes the attribute away, so a choice set
  // back to its default leaves no trace for selectors to match.
  const attributes = {
    'data-contrast': contrast === 'strong' && contrast,
    'data-font': font === 'system' && font,
    'data-font-size': fontSize !== APPEARANCE_DEFAULTS.fontSize && String(fontSize),
    'data-session-width': sessionWidth !== 'default' && sessionWidth,
    'data-screen-reader': effectiveScreenReader(screenReader) && 'on',
    'data-theme': mode,
  }
  for (const [name, value] of Object.entries(attributes)) {
    if (value) page.documentElement.setAttribute(name, value)
    else page.documentElement.removeAttribute(name)
  }
  // Has to come after the loop: it also looks at `data-screen-reader` on the root, which was
  // written just above.
  installStillMotion()
  return mode
}

function writeStyles(page: Document, css: string) {
  let element = page.getElementById(APPEARANCE_STYLE_ID)
  if (!element && page.head) {
    element = page.createElement('style')
    element.id = APPEARANCE_STYLE_ID
    page.head.append(element)
  }
  if (element && element.textContent !== css) element.textContent = css
}

let stop: Off | null = null

/** Once for a page: applies the choices, and every later change of them in any window. */
export function installAppearanceEngine(): Off {
  if (stop) return stop
  // Takes no arguments on purpose: anything a follower handed over would otherwise land in `page`
  // and `prefersLight`.
  const apply = () => void applyAppearance()
  apply()
  const followers = [subscribeAppearance(apply), subscribeTheme(apply), followLightScheme(apply)]
  // Forgetting itself lets a later install begin anew; until then a second call gets this same
  // function and adds no followers.
  stop = () => {
    for (const off of followers) off()
    stop = null
  }
  return stop
}
