/** What the bench measures: a value beside the most that it may be, if there is a bound. */
export interface Figure {
  what: string
  value: number
  most: number | null
  unit: string
}

export const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

/** In milliseconds. */
export async function taking(work: () => unknown): Promise<number> {
  const began = performance.now()
  await work()
  return performance.now() - began
}

/**
 * Host and pages give back by themselves what only their start needed: a page its garbage after some 40 seconds, the text
 * of its scripts after a minute. Their size stands still for long stretches before that, so it can't tell when they rest.
 */
export const settleMs = 75_000
