import type { Off } from '#core/signal.ts'
import { followPref } from '#renderer/foundation/kept/prefs.ts'
import type { Locale } from '#core/locales.ts'
import { loadLocale, setLocale } from '#renderer/foundation/texts/texts.ts'
import { wantedLocale } from './wantedLocale.ts'

/**
 * Once for a page: speaks the person's language, and follows later choices of any window. `ready` when its texts are there;
 * `tell` hears of each language that the page then speaks.
 */
export function installLanguage(tell?: (locale: Locale) => void): { ready: Promise<void>; stop: Off } {
  async function apply() {
    const locale = wantedLocale()
    // What shows stays until the new texts can take its place.
    await loadLocale(locale)
    if (locale !== wantedLocale()) return
    document.documentElement.lang = locale
    setLocale(locale)
    tell?.(locale)
  }
  return { stop: followPref('locale', () => void apply()), ready: apply() }
}
