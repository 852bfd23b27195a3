/** The languages that the application speaks, in the order of its language menu, each under its own name. */
export const LOCALE_NAMES = {
  en: 'English',
  'zh-Hans': '简体中文',
  'zh-Hant': '繁體中文',
  ja: '日本語',
  ko: '한국어',
  ru: 'Русский',
  uk: 'Українська',
  vi: 'Tiếng Việt',
  id: 'Bahasa Indonesia',
  hi: 'हिन्दी',
  fr: 'Français',
  de: 'Deutsch',
  'es-419': 'Español (Latinoamérica)',
  'pt-BR': 'Português (Brasil)',
  ca: 'Català',
  it: 'Italiano',
  tr: 'Türkçe',
  pl: 'Polski',
  nl: 'Nederlands',
  cs: 'Čeština',
  sv: 'Svenska',
} as const

export type Locale = keyof typeof LOCALE_NAMES

export const LOCALES = Object.keys(LOCALE_NAMES) as Locale[]

export const isLocale = (value: unknown): value is Locale =>
  typeof value === 'string' && Object.hasOwn(LOCALE_NAMES, value)

/** Tags whose language we speak in one region only, and an old code that some systems still report. */
const elsewhere: Record<string, Locale> = { es: 'es-419', pt: 'pt-BR', in: 'id' }
const traditional = ['hant', 'tw', 'hk', 'mo']

/** The first of the person's languages that we speak, else English. */
export function chooseLocale(tags?: readonly string[]): Locale {
  for (const tag of tags ?? []) {
    const [base = '', ...subtags] = tag.toLowerCase().split(/[-_.]/)
    if (base === 'zh') return subtags.some((subtag) => traditional.includes(subtag)) ? 'zh-Hant' : 'zh-Hans'
    const locale = Object.hasOwn(elsewhere, base) ? elsewhere[base] : base
    if (isLocale(locale)) return locale
  }
  return 'en'
}
