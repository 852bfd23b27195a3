/*
 * Defines the meter and the progress bar as two primitives over the same kind of state. Options go
 * through a settings function, both for the first state and at each sync, and the slots derive
 * attributes and views from the result. They differ in a missing value: the meter falls back to
 * its minimum, while progress keeps null and counts as indeterminate.
 */
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { readElementLocale } from '#renderer/kit/overlay/locale.ts'
import {
  createRangeApi,
  indicatorAttrs,
  percentIn,
  RANGE_OPTIONS,
  rangeAttrs,
  type RangeOptions,
  rangeSettings,
  type RangeState,
  rangeText,
} from './progressState.ts'

/**
 * Used for the first state only. The settings functions leave these two out, so that a sync
 * doesn't undo the label count or the locale that the parts have reported since.
 */
const unseen = { labels: 0, pageLocale: null }

/** How much of a known amount there is: a quota, a budget. */
const meterSettings = (options: RangeOptions) => {
  // A value that isn't finite becomes the corrected minimum: with a min of 10, NaN gives 10 and so
  // 0%. A value out of range is kept as it is and clamped only when it is drawn or put into ARIA.
  const settings = rangeSettings(options)
  return { ...settings, value: Number.isFinite(options.value) ? options.value! : settings.min }
}

const meterView = (state: RangeState) => ({ value: state.value, percent: percentIn(state) })

export const meter = definePrimitive({
  name: 'meter',
  options: RANGE_OPTIONS,
  state: (options: RangeOptions): RangeState => ({ ...meterSettings(options), ...unseen }),
  sync: meterSettings,
  api: createRangeApi,
  slots: (slot) => ({
    root: slot({
      role: 'meter',
      state: meterView,
      attrs: (state, { id }) => rangeAttrs(state, id, '--meter-value'),
      bind: (el, { store }) => readElementLocale(el, (pageLocale) => store.set({ pageLocale })),
    }),
    track: slot({ state: meterView }),
    indicator: slot({ state: meterView, attrs: indicatorAttrs }),
    label: slot({
      state: meterView,
      // This id has to match the one that `rangeAttrs` writes into `aria-labelledby`.
      attrs: (_, { id }) => ({ id: `${id}-label` }),
      bind: (_, { api }) => api.internal.registerLabel(),
    }),
    value: slot({ state: (state) => ({ ...meterView(state), text: rangeText(state) }) }),
  }),
})

/** How far a task has gone. Without a value it goes on, and nobody knows how far. */
const progressSettings = (options: RangeOptions) => {
  // Absent and null both mean unknown. NaN or an infinite number becomes 0 instead, so it shows an
  // empty bar and not an indeterminate one.
  const value = options.value ?? null
  return { ...rangeSettings(options), value: value === null || Number.isFinite(value) ? value : 0 }
}

type ProgressStatus = 'indeterminate' | 'progressing' | 'complete'

/**
 * Null has to be tested first: JavaScript takes `null >= 0` as true, so with a max of 0 an unknown
 * value would pass for complete.
 */
const statusOf = ({ value, max }: RangeState): ProgressStatus =>
  value === null ? 'indeterminate' : value >= max ? 'complete' : 'progressing'

/**
 * Gives one attribute, named after the status: 40 of 100 yields `data-progressing`.
 */
const statusAttrs = (state: RangeState) => ({ [`data-${statusOf(state)}`]: '' })

const progressView = (state: RangeState) => ({ ...meterView(state), status: statusOf(state) })

export const progress = definePrimitive({
  name: 'progress',
  options: RANGE_OPTIONS,
  state: (options: RangeOptions): RangeState => ({ ...progressSettings(options), ...unseen }),
  sync: progressSettings,
  api: createRangeApi,
  slots: (slot) => ({
    root: slot({
      role: 'progressbar',
      state: progressView,
      attrs: (state, { id }) => ({ ...rangeAttrs(state, id, '--progress-value'), ...statusAttrs(state) }),
      bind: (el, { store }) => readElementLocale(el, (pageLocale) => store.set({ pageLocale })),
    }),
    track: slot({ state: progressView, attrs: statusAttrs }),
    indicator: slot({
      state: progressView,
      attrs: (state) => ({ ...indicatorAttrs(state), ...statusAttrs(state) }),
    }),
    label: slot({
      state: progressView,
      attrs: (state, { id }) => ({ id: `${id}-label`, ...statusAttrs(state) }),
      bind: (_, { api }) => api.internal.registerLabel(),
    }),
    value: slot({
      state: (state) => ({ ...progressView(state), text: rangeText(state) }),
      attrs: statusAttrs,
    }),
  }),
})
