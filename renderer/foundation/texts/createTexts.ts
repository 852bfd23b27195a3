import type { PluralTextKey, TextKey } from '#renderer/locales/en/index.ts'
import { numbers, plurals } from './formatters.ts'
import { fillText, type TextValues } from '#core/fillText.ts'
import type { Locale } from '#core/locales.ts'

export type { TextValues }

/** Texts by their key. */
export type Pack = Readonly<Record<string, string>>

/**
 * A key that is written out must exist. One that is completed while the program runs (`state.${word}`) may not; then the
 * key itself is shown, and `hasTranslation` tells beforehand.
 */
export type KnownKey<Key extends string, Known extends string = TextKey> =
  Record<never, never> extends Record<Key, unknown> ? Key : Known

export interface TextSources {
  /** There from the first moment. */
  builtIn: Partial<Record<Locale, Pack>> & { en: Pack }
  /** Fetches what a language has beside that, or answers null. These texts come before the built-in ones. */
  resource(locale: Locale): Promise<Pack> | null
}

/** The catalogs of a page, its current language, and every text by its key. */
export function createTexts({ builtIn, resource }: TextSources) {
  const loaded: Partial<Record<Locale, Pack>> = { en: builtIn.en }
  const loading = new Map<Locale, Promise<void>>()
  const listeners = new Set<(locale: Locale) => void>()
  let current: Locale = 'en'
  let version = 0

  const own = (key: string, locale: Locale): string | undefined =>
    textOf(loaded[locale], key) ?? textOf(builtIn[locale], key)

  function tell() {
    version += 1
    for (const listener of [...listeners]) listener(current)
  }

  const getLocale = () => current

  /** Goes up whenever texts may read otherwise: what is made of texts and kept is good for one version. */
  const localeVersion = () => version

  function subscribeLocale(listener: (locale: Locale) => void): () => void {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  function setLocale(locale: Locale) {
    if (locale === current) return
    current = locale
    tell()
    void loadLocale(locale)
  }

  /** Done when the language's texts are there, or can't be had: then they stay English, and the next call tries again. */
  function loadLocale(locale: Locale): Promise<void> {
    if (loaded[locale]) return Promise.resolve()
    const started = loading.get(locale)
    if (started) return started
    const fetched = resource(locale)
    if (!fetched) return Promise.resolve()
    const load = fetched.then(
      (pack) => {
        loaded[locale] = pack
        loading.delete(locale)
        if (locale === current) tell()
      },
      () => void loading.delete(locale),
    )
    loading.set(locale, load)
    return load
  }

  const hasTranslation = (key: string, locale = current): key is TextKey =>
    (own(key, locale) ?? textOf(builtIn.en, key)) !== undefined

  const lookUp = (key: string, values: TextValues | undefined, locale: Locale): string =>
    fillText(own(key, locale) ?? textOf(builtIn.en, key) ?? key, values)

  function translate<Key extends string>(key: KnownKey<Key>, values?: TextValues, locale = current): string {
    return lookUp(key, values, locale)
  }

  /** The text that fits the count; `{n}` in it is the count as the language writes it. */
  function translatePlural<Key extends string>(
    key: KnownKey<Key, PluralTextKey>,
    count: number,
    values?: TextValues,
    locale = current,
  ): string {
    const exact = `${key}.${plurals(locale, null).select(count)}`
    const rest = `${key}.other`
    // A language without this very form uses its own general one. English comes in only where it has neither.
    const found =
      own(exact, locale) !== undefined || (own(rest, locale) === undefined && hasTranslation(exact, locale))
        ? exact
        : rest
    return lookUp(found, { n: numbers(locale, null).format(count), ...values }, locale)
  }

  return {
    getLocale,
    setLocale,
    loadLocale,
    subscribeLocale,
    localeVersion,
    hasTranslation,
    translate,
    translatePlural,
  }
}

const textOf = (pack: Pack | undefined, key: string): string | undefined =>
  pack && Object.hasOwn(pack, key) ? pack[key] : undefined
