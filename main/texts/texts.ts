/**
 * The host's own words: message boxes, menus, the tray, why an Engine didn't start. The host has no language of its
 * own: it speaks the one that the pages last showed, and before any page has loaded the system's.
 */
import { join } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import { fillText, type TextValues } from '#core/fillText.ts'
import { readOwnFile, writePrivateFile } from '#main/files/files.ts'
import { HOST_CATALOG, type HostTextKey } from './english.ts'
import { HOST_LOCALES, type HostLocale, isHostLocale, localeFromSystem } from './locales.ts'

export type { HostTextKey, TextValues }
/** A key that stands for several texts, one for each plural category. */
export type PluralTextKey = HostTextKey extends infer Key ? (Key extends `${infer Base}.other` ? Base : never) : never

export interface HostTextsNeeds {
  /** The user-data folder. */
  userData: string
  /** Where the other languages lie, a file each, named by its code. */
  localeFolder: string
  /** The system's languages at this moment, the preferred one first. */
  languages(): readonly string[]
}

export type HostTexts = ReturnType<typeof createHostTexts>

export function createHostTexts({ userData, localeFolder, languages }: HostTextsNeeds) {
  const remembered = join(userData, 'diagnostics', 'locale')
  const catalogs = new Map<HostLocale, Record<string, string>>()
  const plurals = new Map<HostLocale, Intl.PluralRules>()
  const numbers = new Map<HostLocale, Intl.NumberFormat>()
  /** What the pages last showed; undefined until the file was read, null when it names none. */
  let shown: HostLocale | null | undefined
  let changed = () => {}

  function readShown() {
    if (shown === undefined) {
      const code = readOwnFile(remembered)?.trim()
      shown = isHostLocale(code) ? code : null
    }
    return shown
  }

  const currentLocale = (): HostLocale => readShown() ?? localeFromSystem(languages())

  function catalogOf(locale: HostLocale): Record<string, string> {
    if (locale === 'en') return HOST_CATALOG
    return kept(catalogs, locale, () => readCatalog(join(localeFolder, `${locale}.json`)))
  }

  const lookUp = (key: string, values?: TextValues, locale: HostLocale = 'en') =>
    fillText(own(catalogOf(locale), key) ?? own(HOST_CATALOG, key) ?? key, values)

  const hostTranslate = (key: HostTextKey, values?: TextValues) => lookUp(key, values, currentLocale())

  const formatHostNumber = (number: number, locale = currentLocale()) =>
    kept(numbers, locale, () => new Intl.NumberFormat(locale)).format(number)

  function hostTranslatePlural(key: PluralTextKey, count: number, values?: TextValues, locale = currentLocale()) {
    const category = kept(plurals, locale, () => new Intl.PluralRules(locale)).select(count)
    const catalog = catalogOf(locale)
    const fits =
      own(catalog, `${key}.${category}`) !== undefined ||
      (own(catalog, `${key}.other`) === undefined && own(HOST_CATALOG, `${key}.${category}`) !== undefined)
    return lookUp(`${key}.${fits ? category : 'other'}`, { n: formatHostNumber(count, locale), ...values }, locale)
  }

  /** Each page tells its language when it begins, and at every change. */
  function setHostLocale(code: HostLocale) {
    if (readShown() === code) return
    const before = currentLocale()
    shown = code
    if (before !== code) changed()
    try {
      writePrivateFile(remembered, `${code}\n`)
    } catch {
      // It holds for this run; the next one starts with the system's languages.
    }
  }

  return {
    hostTranslate,
    hostTranslatePlural,
    formatHostNumber,
    currentLocale,
    setHostLocale,
    /** There is one hook: the application menu is built anew in the new language. */
    onHostLocaleChange(hook: () => void) {
      changed = hook
    },
    handlers: {
      'vl:language': (_, locale) => setHostLocale(locale),
    } satisfies Partial<Handlers<unknown>>,
  }
}

const own = (catalog: Record<string, string>, key: string) => (Object.hasOwn(catalog, key) ? catalog[key] : undefined)

function kept<Key, Value>(all: Map<Key, Value>, key: Key, make: () => Value): Value {
  const old = all.get(key)
  if (old !== undefined) return old
  const made = make()
  all.set(key, made)
  return made
}

/** A language whose file is missing or broken speaks English, text by text. */
function readCatalog(path: string): Record<string, string> {
  try {
    const read: unknown = JSON.parse(readOwnFile(path) ?? '')
    if (typeof read !== 'object' || !read || Array.isArray(read)) return {}
    return Object.fromEntries(
      Object.entries(read).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
    )
  } catch {
    return {}
  }
}

export { HOST_CATALOG, HOST_LOCALES, type HostLocale, isHostLocale, localeFromSystem }
