import { chooseLocale, isLocale, type Locale } from '#core/locales.ts'
import { readPref } from '#renderer/foundation/kept/prefs.ts'
import { spokenLocales } from '#renderer/foundation/texts/files.ts'

/** The language that the person chose, or else one of the system's; English while it has no texts. */
export function wantedLocale(): Locale {
  const chosen = readPref('locale')
  const locale = isLocale(chosen) ? chosen : chooseLocale(navigator.languages)
  return spokenLocales.includes(locale) ? locale : 'en'
}
