/** How a number is written for the person: "62 %", "€1,200", "0.25". */
import { decimalsOf } from './stepGrid.ts'

export type ValueFormat = Intl.NumberFormatOptions | ((value: number) => string)

/**
 * Shared by every caller, since building an Intl.NumberFormat costs far more than using one.
 */
const formatters = new Map<string, Intl.NumberFormat>()

export function numberFormatter(locale: string, options: Intl.NumberFormatOptions = {}): Intl.NumberFormat {
  // The key depends on the order of the options: the same ones written in another order get a
  // formatter of their own.
  const key = `${locale} ${JSON.stringify(options)}`
  let formatter = formatters.get(key)
  if (!formatter) formatters.set(key, (formatter = new Intl.NumberFormat(locale, options)))
  return formatter
}

/** Shows as many places as a step has, so that no two steps look the same. */
function withPlacesOfStep(locale: string, options: Intl.NumberFormatOptions, step: number): Intl.NumberFormatOptions {
  // A limit set by the caller stands, even if neighbouring steps then read the same.
  if (options.maximumFractionDigits !== undefined || options.maximumSignificantDigits !== undefined) return options
  const places = decimalsOf(step) - (options.style === 'percent' ? 2 : 0)
  // The style's own places are kept as a lower limit, so euros with a step of 1 still show two.
  const usual = numberFormatter(locale, options).resolvedOptions().maximumFractionDigits ?? 0
  return {
    ...options,
    maximumFractionDigits: Math.min(100, Math.max(options.minimumFractionDigits ?? 0, places, usual)),
  }
}

export function sliderValueText(
  value: number | undefined,
  format: ValueFormat | undefined,
  locale: string,
  step: number,
): string {
  // Tested before the format is called, so a format function receives finite numbers only.
  if (value === undefined || !Number.isFinite(value)) return ''
  if (typeof format === 'function') return format(value)
  return numberFormatter(locale, withPlacesOfStep(locale, format ?? {}, step)).format(value)
}
