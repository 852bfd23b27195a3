import type { Off } from '#core/signal.ts'
import { followPref, readPref } from '#renderer/foundation/kept/prefs.ts'
import { chooseLocale, isLocale } from '#core/locales.ts'
import { loadLocale, setLocale } from '#renderer/foundation/texts/texts.ts'

/** Speaks the language that the person chose, or else one of the system's. Completes when its texts are there. */
function apply(): Promise<void> {
  const chosen = readPref('locale')
  const locale = isLocale(chosen) ? chosen : chooseLocale(navigator.languages)
  setLocale(locale)
  document.documentElement.lang = locale
  return loadLocale(locale)
}

/** Once for a page: also follows later choices, of any window. */
export function installLanguage(): { ready: Promise<void>; stop: Off } {
  return { stop: followPref('locale', () => void apply()), ready: apply() }
}
