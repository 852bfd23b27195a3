import { english } from '#renderer/locales/en/index.ts'
import { createTexts, type Pack } from './createTexts.ts'
import { isLocale, type Locale } from '#core/locales.ts'

/** Each language's texts are a file of their own, fetched when the language is chosen. English comes with the page. */
const files = import.meta.glob<Pack>('#renderer/locales/*.json', { import: 'default' })

const resources: Partial<Record<Locale, () => Promise<Pack>>> = {}
for (const [path, load] of Object.entries(files)) {
  const code = path.slice(path.lastIndexOf('/') + 1, -'.json'.length)
  if (isLocale(code)) resources[code] = load
}

/** The texts of this page. */
export const {
  getLocale,
  setLocale,
  loadLocale,
  subscribeLocale,
  localeVersion,
  hasTranslation,
  translate,
  translatePlural,
} = createTexts({ builtIn: { en: english }, resources })
