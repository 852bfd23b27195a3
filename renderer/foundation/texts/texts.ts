import { english } from '#renderer/locales/en/index.ts'
import { createTexts } from './createTexts.ts'
import { fetchTexts } from './files.ts'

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
} = createTexts({ builtIn: { en: english }, resource: fetchTexts })
