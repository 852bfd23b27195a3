/*
 * Checks the slider's arithmetic and wording through small tables, without drawing anything. A
 * row's text such as "0 100 5" becomes a range, and the functions of stepGrid.ts snap, step and
 * move thumbs on it. The second group turns numbers into words for sliders and meters and reads
 * slider values back from text. The last two tests aim at binary fractions, where repeated steps
 * or a neighbour's distance could drift off the grid.
 */
import { describe, expect, it } from 'vitest'
import { percentIn, type RangeOptions, rangeSettings, rangeText, spokenText } from './progressState.ts'
import { parseSliderValue } from './sliderState.ts'
import { largeStepFrom, moveThumb, percentOf, snap, stepFrom, topOf } from './stepGrid.ts'
import { sliderValueText, type ValueFormat } from './valueText.ts'

/**
 * Number also reads "Infinity" and "1e-7", so a row can describe an open end or a very small step.
 */
const range = (text: string) => {
  const [min, max, step] = text.split(' ').map(Number)
  return { min: min!, max: max!, step: step! }
}

describe('a grid of steps', () => {
  it.each([
    // Smallest, largest and step; the value; the nearest one of the grid, one step on and one back.
    ['0 1 0.1', 0.3, 0.3, 0.4, 0.2],
    ['0 100 5', 12, 10, 15, 10],
    ['0 99 10', 95, 90, 90, 90],
    ['0.05 1 0.1', 0.5, 0.55, 0.55, 0.45],
    ['-3 3 2', 0, 1, 1, -1],
    ['0 1 1e-7', 0.0000003, 0.0000003, 0.0000004, 0.0000002],
    ['0 Infinity 1', 1e9, 1e9, 1e9 + 1, 1e9 - 1],
    ['5 5 1', 5, 5, 5, 5],
  ])('%s at %f', (text, value, nearest, on, back) => {
    // In "0.05 1 0.1" the value 0.5 lies 4.5 steps from the smallest. Rounding gives step 5, or
    // 0.55, one step on also ends at 0.55, and one back takes step 4, or 0.45. A value beside the
    // grid thus moves to the next grid value, not by a whole step.
    const grid = range(text)
    expect([snap(grid, value), stepFrom(grid, value, 1), stepFrom(grid, value, -1)]).toEqual([nearest, on, back])
  })

  it('ends below its largest value when no step leads there', () => {
    const grid = range('0 99 10')
    // From 95 a large step of 100 is first held at 99, which rounds to step 10, or 100, and is
    // then brought down to the top of the grid, 90.
    expect([topOf(grid), largeStepFrom(grid, 95, 1, 100), largeStepFrom(grid, 50, -1, 100)]).toEqual([90, 90, 0])
  })

  it.each([
    // The values, which one goes where, with how many steps between.
    [[10, 20], 0, 50, 0, [20, 20]],
    [[10, 20], 0, 50, 2, [18, 20]],
    [[10, 20], 1, 0, 2, [10, 12]],
    [[10, 20, 30], 1, 29, 5, [10, 25, 30]],
    [[10], 0, 200, 0, [100]],
  ])('%j: thumb %i to %i, %i steps apart', (values, index, wanted, apart, expected) => {
    // Neighbours are never pushed along. With 20 above it and two steps between, the first thumb
    // stops at 18 however far it was sent.
    expect(moveThumb(range('0 100 1'), values, index, wanted, apart)).toEqual(expected)
  })

  it('gives the same list when nothing moves', () => {
    const values = [10, 20]
    // 10.2 snaps back to 10, so nothing changes. toBe asks for the very same array, which lets a
    // caller detect "no move" by identity.
    expect(moveThumb(range('0 100 1'), values, 0, 10.2, 0)).toBe(values)
  })

  it.each([
    ['0 100 1', 50, 50],
    ['0 3 1', 1, 33.3333],
    ['0 100 1', 150, 100],
    ['5 5 1', 5, 0],
  ])('%s: %f lies at %f %%', (text, value, expected) => expect(percentOf(value, range(text))).toBe(expected))
})

describe('in words', () => {
  it.each<[number | undefined, ValueFormat | undefined, number, string]>([
    [1234.5, undefined, 1, '1,234.5'],
    [0.1234, undefined, 0.0001, '0.1234'],
    [0.125, { style: 'percent' }, 0.005, '12.5%'],
    [12, { style: 'currency', currency: 'EUR' }, 1, '€12.00'],
    [0.55, { maximumFractionDigits: 0 }, 0.01, '1'],
    [3, (value) => `${value} of 5`, 1, '3 of 5'],
    [undefined, undefined, 1, ''],
  ])('a slider at %s with %o and steps of %f reads "%s"', (value, format, step, expected) => {
    // The places follow the step: 0.005 has three, less the two that percent takes up, so 0.125
    // reads "12.5%". A maximum given in the format wins over the step, hence 0.55 reads "1".
    expect(sliderValueText(value, format, 'en-US', step)).toBe(expected)
  })

  it.each([
    ['20/80', [20, 80]],
    ['5', 5],
    ['5/', undefined],
    ['five', undefined],
    [null, undefined],
  ])('%s means %j', (text, expected) => expect(parseSliderValue(text)).toEqual(expected))

  it.each<[number | null, object, number | null, string]>([
    [33.3, {}, 33.3, '33%'],
    [150, {}, 100, '100%'],
    [30, { min: 50 }, 0, '0%'],
    [10, { min: 10, max: 10 }, 100, '100%'],
    [9, { min: 10, max: 10 }, 0, '0%'],
    [5, { min: 10, max: Number.NaN }, 0, '0%'],
    [1.5, { max: 3, format: { style: 'unit', unit: 'gigabyte' } }, 50, '1.5 GB'],
    [1, { max: 3, format: { style: 'percent', minimumFractionDigits: 1 } }, 33.3333, '33.3%'],
    [null, {}, null, ''],
  ])('a meter at %s of %o is filled by %s and reads "%s"', (value, options, percent, text) => {
    const state = { ...rangeSettings(options), value, labels: 0, pageLocale: null }
    expect(rangeText(state)).toBe(text)
    // toBeCloseTo compares numbers only, so a meter without a value is checked apart.
    if (percent === null) expect(percentIn(state)).toBe(null)
    else expect(percentIn(state)).toBeCloseTo(percent, 3)
  })

  it('may be said in another way than it is shown', () => {
    // Joins everything the callback is handed, so one string proves each argument and its place.
    const getValueLabel: RangeOptions['getValueLabel'] = (value, { formatted, percent, min, max }) =>
      [value, formatted, percent, min, max].join(' ')
    const state = { ...rangeSettings({ max: 10, getValueLabel }), value: 5, labels: 0, pageLocale: null }
    expect(spokenText(state)).toBe('5 50% 50 0 10')
  })
})

it.each([
  { min: 10, max: 10.7, step: 0.1 },
  { min: 1000, max: 1000.07, step: 0.01 },
  { min: -0.9, max: 1.2, step: 0.3 },
])('walks %o from end to end and back in seven steps', (range) => {
  // Each result is the start of the next step, so a rounding fault would add up over the walk
  // instead of staying hidden.
  let value = range.min
  for (const direction of [1, -1] as const) {
    for (let count = 0; count < 7; count++) {
      value = stepFrom(range, value, direction)
      // toBe tells -0 from 0. The walk from -0.9 by 0.3 passes zero, where the bare sum is a tiny
      // negative number that rounds to -0.
      expect(value).not.toBe(-0)
    }
    expect(value).toBe(direction > 0 ? range.max : range.min)
  }
})

it('stops a thumb on the grid where its neighbour holds it at zero', () => {
  // The lower bound is -0.3 plus three steps of 0.1, which in binary fractions is slightly more
  // than zero. It has to be rounded like any grid value, or the thumb would rest beside the grid.
  expect(moveThumb({ min: -1, max: 1, step: 0.1 }, [-0.3, 0.5], 1, -1, 3)).toEqual([-0.3, 0])
})
