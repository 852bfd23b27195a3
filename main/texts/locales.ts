/** The languages that the application speaks, in the order of its language menu. */
export const HOST_LOCALES = [
  'en',
  'zh-Hans',
  'zh-Hant',
  'ja',
  'ko',
  'ru',
  'uk',
  'vi',
  'id',
  'hi',
  'fr',
  'de',
  'es-419',
  'pt-BR',
  'ca',
  'it',
  'tr',
  'pl',
  'nl',
  'cs',
  'sv',
] as const

export type HostLocale = (typeof HOST_LOCALES)[number]

export const isHostLocale = (code: unknown): code is HostLocale => (HOST_LOCALES as readonly unknown[]).includes(code)

/** Tags whose first part doesn't name one of our languages by itself. */
const spokenAs: Record<string, HostLocale> = { es: 'es-419', pt: 'pt-BR', in: 'id' }
const traditional = ['hant', 'tw', 'hk', 'mo']

/** The first of the system's languages that we speak. */
export function localeFromSystem(tags: readonly string[]): HostLocale {
  for (const tag of tags) {
    const [primary = '', ...rest] = tag.toLowerCase().split(/[-_]/)
    if (primary === 'zh') return rest.some((part) => traditional.includes(part)) ? 'zh-Hant' : 'zh-Hans'
    const found = spokenAs[primary] ?? HOST_LOCALES.find((code) => code.toLowerCase() === primary)
    if (found) return found
  }
  return 'en'
}
