/**
 * Each language's texts are a file of their own; English comes with the page. They are fetched as data: as a script they
 * would take ten times as long to read.
 */
import { isLocale, LOCALES, type Locale } from '#core/locales.ts'
import { outdatedKeys } from '#renderer/locales/en/index.ts'

const addresses: Partial<Record<Locale, string>> = {}
const found = import.meta.glob<string>('#renderer/locales/*.json', { query: '?url', import: 'default', eager: true })
for (const [path, address] of Object.entries(found)) {
  const code = path.slice(path.lastIndexOf('/') + 1, -'.json'.length)
  if (isLocale(code)) addresses[code] = address
}

/** The languages that have texts, in the order of the language menu. */
export const spokenLocales: readonly Locale[] = LOCALES.filter((locale) => locale === 'en' || addresses[locale])

type Texts = Readonly<Record<string, string>>

const asked = new Map<Locale, Promise<Texts>>()

/** The texts of a language that has a file. Who asks again after a failure tries again. */
export function fetchTexts(locale: Locale): Promise<Texts> | null {
  const address = addresses[locale]
  if (!address) return null
  const known = asked.get(locale)
  if (known) return known
  const texts = readTexts(address)
  asked.set(locale, texts)
  texts.catch(() => asked.delete(locale))
  return texts
}

async function readTexts(address: string): Promise<Texts> {
  const answer = await fetch(address)
  if (!answer.ok) throw new Error(`${address}: ${answer.status}`)
  const texts = await answer.json()
  for (const key of outdatedKeys) delete texts[key]
  return texts
}
