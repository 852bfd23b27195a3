/** The shell's few words, in all languages of the application. */
import { english, type Words } from './english.ts'
import { locales } from './locales.ts'

export type { Words } from './english.ts'
export type Word = keyof Words
export type Locale = keyof typeof locales

export const shellWords: Readonly<Record<Locale, Words>> = locales

const traditional = ['hant', 'tw', 'hk', 'mo']

/** The first of a person's languages that the shell speaks, with its words. */
export function wordsFor(languages: readonly string[]): { locale: Locale; words: Words } {
  const known = Object.keys(locales) as Locale[]
  for (const tag of languages) {
    const [primary = '', ...rest] = tag.toLowerCase().split(/[-_.]/)
    const locale =
      primary === 'zh'
        ? rest.some((part) => traditional.includes(part))
          ? 'zh-Hant'
          : 'zh-Hans'
        : known.find((name) => name.split('-')[0] === (primary === 'in' ? 'id' : primary))
    if (locale) return { locale, words: locales[locale] }
  }
  return { locale: 'en', words: english }
}

/** Puts values into the places that a text keeps for them: "Quit {name}". */
export const fill = (text: string, values: Record<string, string>) =>
  text.replace(/\{(\w+)\}/g, (place, name: string) => values[name] ?? place)
