/** What the bench measures: a value beside the most that it may be, if there is a bound. */
export interface Figure {
  what: string
  value: number
  most: number | null
  unit: string
}

export const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
