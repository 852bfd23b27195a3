/** The shell's few words, in all languages of the application. */
import { chooseLocale, type Locale } from '#core/locales.ts'
import type { Words } from './english.ts'
import { locales } from './locales.ts'

export type { Words } from './english.ts'
export type Word = keyof Words

export const shellWords: Readonly<Record<Locale, Words>> = locales

/** The first of a person's languages that the shell speaks, with its words. */
export function wordsFor(languages: readonly string[]): { locale: Locale; words: Words } {
  const locale = chooseLocale(languages)
  return { locale, words: locales[locale] }
}

/** Puts values into the places that a text keeps for them: "Quit {name}". */
export const fill = (text: string, values: Record<string, string>) =>
  text.replace(/\{(\w+)\}/g, (place, name: string) => values[name] ?? place)
