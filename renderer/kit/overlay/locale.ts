import { HAS_DOM } from '#renderer/kit/core/page/dom.ts'

/** "de_DE.UTF-8" as "de-DE"; nothing for what is no language. */
export function canonicalLocale(tag: string | null | undefined): string | undefined {
  try {
    return Intl.getCanonicalLocales((tag ?? '').replace(/[.@].*/s, '').replaceAll('_', '-'))[0]
  } catch {
    return undefined
  }
}

export const navigatorLocale = () =>
  typeof navigator === 'undefined' ? undefined : canonicalLocale(navigator.languages?.[0] ?? navigator.language)

/** The language in which an element is written. */
export function elementLocale(el?: Element | null): string | undefined {
  if (!HAS_DOM) return undefined
  const tagged = (el ?? document.documentElement).closest('[lang]')
  return canonicalLocale(tagged?.getAttribute('lang')) ?? navigatorLocale()
}

/** Waits for an element that is about to be put on the page. */
export function readElementLocale(el: Element, callback: (locale: string | null) => void): void {
  const read = () => callback(elementLocale(el) ?? null)
  if (el.isConnected) read()
  else queueMicrotask(read)
}

export const optionLocale = ({ locale, pageLocale }: { locale?: string | null; pageLocale?: string | null }) =>
  locale ?? pageLocale ?? 'en-US'
