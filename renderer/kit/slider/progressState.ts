/** What a meter and a progress bar have in common: a value within a range, drawn and put into words. */
import type { Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { optionLocale } from '#renderer/kit/overlay/locale.ts'
import { clamp, roundPercent } from './stepGrid.ts'
import { numberFormatter, type ValueFormat } from './valueText.ts'

interface LabelDetails {
  formatted: string
  percent: number | null
  min: number
  max: number
}

export interface RangeOptions {
  value?: number | null
  min?: number
  max?: number
  format?: ValueFormat
  locale?: string
  /** What a screen reader says in place of the formatted value. */
  getValueLabel?(value: number | null, details: LabelDetails): string | undefined
}

export interface RangeState {
  /**
   * Null means that the amount is unknown, which only the progress bar lets through.
   */
  value: number | null
  min: number
  max: number
  format: ValueFormat | undefined
  locale: string | undefined
  getValueLabel: RangeOptions['getValueLabel']
  /** How many labels there are. */
  labels: number
  pageLocale: string | null
}

export const RANGE_OPTIONS = {
  min: 'number',
  max: 'number',
  format: 'value',
  locale: 'string',
  getValueLabel: 'callback',
  value: 'number',
} as const

/**
 * `Number.isFinite` converts nothing, so null, undefined and NaN all lead to the fallback.
 */
const finite = (value: number | null | undefined, fallback: number) => (Number.isFinite(value) ? value! : fallback)

/**
 * The max never ends up below the min: a min of 200 without a max gives 200 to 200, not 200 to
 * 100.
 */
export function rangeSettings({ min, max, format, locale, getValueLabel }: RangeOptions) {
  const from = finite(min, 0)
  return { min: from, max: Math.max(from, finite(max, 100)), format, locale, getValueLabel }
}

/**
 * An empty range is settled first, as it would divide by zero: it is full or empty. Otherwise 30
 * within 20 to 60 gives 25.
 */
export function percentIn({ value, min, max }: Pick<RangeState, 'value' | 'min' | 'max'>): number | null {
  if (value === null) return null
  if (max <= min) return value >= max ? 100 : 0
  return ((clamp(value, min, max) - min) / (max - min)) * 100
}

/**
 * A function, or a format whose style isn't percent, gets the value itself; without a format the
 * share is shown. So 3 within 0 to 5 reads as 60% by default, but as 3 with a decimal style. The
 * division by 100 is there because percent formatting multiplies by 100.
 */
export function rangeText(state: RangeState): string {
  const { value, format } = state
  const percent = percentIn(state)
  if (value === null || percent === null) return ''
  if (typeof format === 'function') return format(value)
  const locale = optionLocale(state)
  if (format && format.style !== 'percent') return numberFormatter(locale, format).format(value)
  return numberFormatter(locale, format ?? { style: 'percent' }).format(percent / 100)
}

/**
 * The caller's function is asked even when the value is unknown, with an empty `formatted`. If it
 * returns undefined the result is null, with no return to the formatted text.
 */
export function spokenText(state: RangeState): string | null {
  const { value, min, max, getValueLabel } = state
  const formatted = rangeText(state)
  const spoken = getValueLabel ? getValueLabel(value, { formatted, percent: percentIn(state), min, max }) : formatted
  return spoken || null
}

export const percentText = (state: RangeState) => {
  const percent = percentIn(state)
  return percent === null ? null : `${roundPercent(percent)}%`
}

/**
 * An unknown value gets no `aria-valuenow`, which is how ARIA marks a progress bar as
 * indeterminate. The label is referred to only while one is registered, or the reference would
 * point at nothing.
 */
export function rangeAttrs(state: RangeState, id: string, variable: string) {
  const { value, min, max, labels } = state
  const percent = percentText(state)
  return {
    'aria-valuemin': String(min),
    'aria-valuemax': String(max),
    'aria-valuenow': value === null ? null : String(clamp(value, min, max)),
    'aria-valuetext': spokenText(state),
    'aria-labelledby': labels ? `${id}-label` : null,
    style: percent && `${variable}: ${percent}`,
  }
}

/**
 * An unknown value gets no inline width at all, rather than a width of 0.
 */
export function indicatorAttrs(state: RangeState) {
  const percent = percentText(state)
  return { style: percent && `inset-inline-start: 0; width: ${percent}` }
}

export const createRangeApi = ({ store }: PrimitiveContext<RangeOptions, RangeState>) => ({
  internal: {
    // A count, not a flag: if a new label registers before the old one is cleaned up, it goes from
    // 1 to 2 and back to 1, and the reference stays. The returned cleanup must run once for each
    // registration.
    registerLabel(): Cleanup {
      const count = (change: number) => store.set({ labels: store.get().labels + change })
      count(1)
      return () => count(-1)
    },
  },
})
