/** The values that a slider can have, without the rounding faults of the computer's fractions: 0.3 and 0.1 are 0.4. */

export interface Range {
  min: number
  max: number
  step: number
}

export const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(value, max))

export function decimalsOf(value: number): number {
  if (Number.isInteger(value) || !Number.isFinite(value)) return 0
  const [digits = '', exponent = '0'] = String(value).split('e')
  return Math.max(0, (digits.split('.')[1]?.length ?? 0) - Number(exponent))
}

/** Up to four places: more than any screen shows. */
export const roundPercent = (percent: number) => Math.round(percent * 1e4) / 1e4

export function percentOf(value: number, { min, max }: Pick<Range, 'min' | 'max'>): number {
  return max > min ? roundPercent(((clamp(value, min, max) - min) / (max - min)) * 100) : 0
}

const withoutFault = (value: number) => Number(value.toPrecision(15))

const baseOf = ({ min }: Range) => (Number.isFinite(min) ? min : 0)

/** The value so many steps from another. Never minus zero, which would be written "-0". */
function stepsAway(from: number, steps: number, step: number): number {
  const precision = Math.min(100, Math.max(decimalsOf(step) + decimalsOf(steps), decimalsOf(from)))
  return Number((from + steps * step).toFixed(precision)) + 0
}

const gridValue = (range: Range, steps: number) => stepsAway(baseOf(range), steps, range.step)

/** Whole for every value of the grid, though 10.1 less 10 keeps a fault that 15 digits still show. */
function stepsTo(range: Range, value: number): number {
  const steps = withoutFault((value - baseOf(range)) / range.step)
  return gridValue(range, Math.round(steps)) === value ? Math.round(steps) : steps
}

/** The largest value of the grid. */
export const topOf = (range: Range): number =>
  Number.isFinite(range.max) ? gridValue(range, Math.floor(stepsTo(range, range.max))) : range.max

const within = (range: Range, value: number) => clamp(value, range.min, topOf(range))

export const snap = (range: Range, value: number): number =>
  within(range, gridValue(range, Math.round(stepsTo(range, value))))

/** One step on. From beside the grid it leads to the next value of the grid. */
export function stepFrom(range: Range, value: number, direction: 1 | -1): number {
  const steps = stepsTo(range, value)
  const next = Number.isInteger(steps) ? steps + direction : direction > 0 ? Math.ceil(steps) : Math.floor(steps)
  return within(range, gridValue(range, next))
}

export const largeStepFrom = (range: Range, value: number, direction: 1 | -1, size: number): number =>
  snap(range, clamp(value + direction * size, range.min, range.max))

/** Between which values a thumb can move: its neighbours keep their distance. */
export function boundsOf(
  range: Range,
  values: readonly number[],
  index: number,
  minSteps: number,
): { lower: number; upper: number } {
  const top = topOf(range)
  const [before, after] = [values[index - 1], values[index + 1]]
  const lower = clamp(before === undefined ? range.min : stepsAway(before, minSteps, range.step), range.min, top)
  return { lower, upper: clamp(after === undefined ? top : stepsAway(after, -minSteps, range.step), lower, top) }
}

/** The values with one thumb moved as near to the wanted value as it can go. The same list when it stays. */
export function moveThumb(
  range: Range,
  values: readonly number[],
  index: number,
  wanted: number,
  minSteps: number,
): readonly number[] {
  const { lower, upper } = boundsOf(range, values, index, minSteps)
  const value = clamp(snap(range, wanted), lower, upper)
  return value === values[index] ? values : values.with(index, value)
}
