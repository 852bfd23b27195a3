import type { Locale } from '#core/locales.ts'

/** Making a formatter costs far more than using it: each is made once for a language and a variant, and kept. */
function kept<Format, Variant>(make: (locale: Locale, variant: Variant) => Format) {
  const byVariant = new Map<Variant, Map<Locale, Format>>()
  return (locale: Locale, variant: Variant): Format => {
    let formats = byVariant.get(variant)
    if (!formats) byVariant.set(variant, (formats = new Map()))
    let format = formats.get(locale)
    if (!format) formats.set(locale, (format = make(locale, variant)))
    return format
  }
}

export const numbers = kept((locale) => new Intl.NumberFormat(locale))

const digits = { cents: {}, small: { maximumFractionDigits: 4 }, tiny: { maximumSignificantDigits: 2 } }

export const dollars = kept(
  (locale, size: keyof typeof digits) =>
    new Intl.NumberFormat(locale, { style: 'currency', currency: 'USD', ...digits[size] }),
)

export const plurals = kept((locale) => new Intl.PluralRules(locale))

export const relativeTimes = kept((locale) => new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }))

export const narrowUnits = kept(
  (locale, unit: string) => new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay: 'narrow' }),
)

// A date formatter keeps the time zone in which it was made, and people travel. These always write UTC, and get the local
// time as if it were that (`formats.ts`).
export const clockTimes = kept(
  (locale) =>
    new Intl.DateTimeFormat(locale, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23', timeZone: 'UTC' }),
)

export const shortDates = kept(
  (locale, year: 'numeric' | undefined) =>
    new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric', year, timeZone: 'UTC' }),
)

/** The clock that people of that language are used to, which may have twelve hours. */
export const usualClockTimes = kept(
  (locale) => new Intl.DateTimeFormat(locale, { hour: 'numeric', minute: '2-digit', timeZone: 'UTC' }),
)

export const weekdays = kept((locale) => new Intl.DateTimeFormat(locale, { weekday: 'long', timeZone: 'UTC' }))
