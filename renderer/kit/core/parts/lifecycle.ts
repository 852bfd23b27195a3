/**
 * When an instance works. It starts when its component is on the page, may stop and start again, and ends once. Whatever
 * it must do meanwhile registers here while the instance is being made: `onStart` in its `api`.
 */
import type { Cleanup } from '#renderer/kit/core/types.ts'

export type Start = () => unknown

let collecting: Start[] | null = null
let autoStart = true

/** Runs when the instance that is being made starts; what it returns runs when that one stops. */
export function onStart(start: Start): void {
  collecting?.push(start)
}

/** Gathers what registers meanwhile. */
export function collectStarts<Result>(run: () => Result): { result: Result; starts: Start[] } {
  const outer = collecting
  const starts: Start[] = []
  collecting = starts
  try {
    return { result: run(), starts }
  } finally {
    collecting = outer
  }
}

/** Whether an instance is being made around this one. */
export const isInsideAnother = () => collecting !== null

/** Instances made meanwhile wait until somebody starts them. */
export function withoutAutoStart<Result>(run: () => Result): Result {
  const outer = autoStart
  autoStart = false
  try {
    return run()
  } finally {
    autoStart = outer
  }
}

export const startsByItself = () => autoStart && typeof document !== 'undefined'

export const runStop = (stop: unknown) => {
  if (typeof stop === 'function') (stop as Cleanup)()
}
