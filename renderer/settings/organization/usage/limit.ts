import { getLocale } from '#renderer/foundation/texts/texts.ts'

/** What this language writes between thousands. */
const groupMark = (locale: string) =>
  new Intl.NumberFormat(locale, { useGrouping: 'always' as never })
    .formatToParts(1_000_000)
    .find(({ type }) => type === 'group')?.value ?? ''

/** Null for nothing, which is no limit; undefined for what is no whole number above it. */
export function readLimit(text: string, locale = getLocale()): number | null | undefined {
  const digits = text.replaceAll(groupMark(locale), '').replace(/[\s,]/g, '')
  if (digits === '') return null
  const limit = /^\d+$/.test(digits) ? Number(digits) : 0
  return Number.isSafeInteger(limit) && limit > 0 ? limit : undefined
}
