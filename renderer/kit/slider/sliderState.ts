import { type FormState, isLockedState } from '#renderer/kit/collection/forms.ts'
import { parseOrientation } from '#renderer/kit/collection/navigation.ts'
import type { ChangeDetails, CommitDetails } from '#renderer/kit/core/types.ts'
import { optionLocale } from '#renderer/kit/overlay/locale.ts'
import { boundsOf, clamp } from './stepGrid.ts'
import { sliderValueText, type ValueFormat } from './valueText.ts'

/** A number, or several in order, each with a thumb of its own. */
export type SliderValue = number | readonly number[]

export interface SliderOptions {
  value?: SliderValue
  defaultValue?: SliderValue
  onValueChange?(value: SliderValue, details: ChangeDetails): void
  /** Once for each gesture, when it has ended. */
  onValueCommit?(value: SliderValue, details: CommitDetails): void
  min?: number
  max?: number
  step?: number
  /** What Page Up and Shift with an arrow do: ten steps. */
  largeStep?: number
  minStepsBetweenThumbs?: number
  orientation?: 'horizontal' | 'vertical'
  disabled?: boolean
  readOnly?: boolean
  required?: boolean
  name?: string
  form?: string
  format?: ValueFormat
  locale?: string
  controller?: object | null
  /** The id of the first thumb's input, for a label. */
  thumbInputId?: string
}

export interface SliderSettings {
  min: number
  max: number
  step: number
  largeStep: number
  minStepsBetweenThumbs: number
  orientation: 'horizontal' | 'vertical'
  disabled: boolean
  readOnly: boolean
  required: boolean
  name: string | undefined
  form: string | undefined
  format: ValueFormat | undefined
  locale: string | undefined
}

export interface SliderState extends SliderSettings, Required<FormState> {
  value: SliderValue
  /** What a form reset goes back to. */
  initial: SliderValue
  pageLocale: string | null
  /** The thumb that is dragged. */
  active: number | null
  /** The thumb that moved last lies on top. */
  last: number | null
  /** One entry for each thumb, so that only those that move are drawn anew. */
  thumbValues: readonly number[]
  thumbInputId: string | undefined
}

/** "20/80" in an attribute. */
export function parseSliderValue(text: string | null): SliderValue | undefined {
  if (text === null) return undefined
  const numbers = text.split('/').map((piece) => (piece.trim() ? Number(piece) : Number.NaN))
  if (!numbers.every(Number.isFinite)) return undefined
  return numbers.length > 1 ? numbers : numbers[0]
}

export const valuesOf = (value: SliderValue): readonly number[] => (typeof value === 'number' ? [value] : value)

export const serialize = (value: SliderValue) => valuesOf(value).join('/')

/** In the form that the page uses: a number or a list. */
export const likeValue = (values: readonly number[], value: SliderValue): SliderValue =>
  typeof value === 'number' ? values[0]! : values

export function normalize(value: SliderValue, { min, max }: Pick<SliderSettings, 'min' | 'max'>): SliderValue {
  if (typeof value === 'number') return clamp(value, min, max)
  return value.map((each) => clamp(each, min, max)).sort((a, b) => a - b)
}

export function settingsOf(options: SliderOptions): SliderSettings {
  const { min = 0, max = 100, minStepsBetweenThumbs = 0, name, form, format, locale } = options
  const step = options.step && options.step > 0 ? options.step : 1
  return {
    ...{ min, max, step, minStepsBetweenThumbs, name, form, format, locale },
    largeStep: options.largeStep ?? step * 10,
    orientation: parseOrientation(options.orientation, 'horizontal' as const),
    disabled: Boolean(options.disabled),
    readOnly: Boolean(options.readOnly),
    required: Boolean(options.required),
  }
}

export function initialSliderState(options: SliderOptions): SliderState {
  const settings = settingsOf(options)
  const value = normalize(options.value ?? options.defaultValue ?? settings.min, settings)
  return {
    ...settings,
    value,
    initial: options.defaultValue === undefined ? value : normalize(options.defaultValue, settings),
    formDisabled: false,
    pageLocale: null,
    active: null,
    last: null,
    thumbValues: valuesOf(value),
    thumbInputId: options.thumbInputId,
  }
}

export function syncSlider(options: SliderOptions): Partial<SliderState> {
  const settings = settingsOf(options)
  const { value, defaultValue, thumbInputId } = options
  return {
    ...settings,
    ...(defaultValue !== undefined && { initial: normalize(defaultValue, settings) }),
    ...(value !== undefined && { value: normalize(value, settings) }),
    ...(thumbInputId !== undefined && { thumbInputId }),
  }
}

export const isEditable = (state: SliderState) => !isLockedState(state)

export const thumbBounds = (state: SliderState, index: number) =>
  boundsOf(state, valuesOf(state.value), index, state.minStepsBetweenThumbs)

export const textOf = (state: SliderState, value: number | undefined) =>
  sliderValueText(value, state.format, optionLocale(state), state.step)
