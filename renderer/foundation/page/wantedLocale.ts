import { chooseLocale, isLocale, type Locale } from '#core/locales.ts'
import { readPref } from '#renderer/foundation/kept/prefs.ts'

/** The language that the person chose, or else one of the system's. */
export function wantedLocale(): Locale {
  const chosen = readPref('locale')
  return isLocale(chosen) ? chosen : chooseLocale(navigator.languages)
}
