import type { Clock } from '#core/clock.ts'

/** Completes after `ms`, or as soon as the signal is given. */
export const sleep = (clock: Clock, ms: number, wake?: AbortSignal) =>
  new Promise<void>((done) => {
    const end = () => {
      cancel()
      wake?.removeEventListener('abort', end)
      done()
    }
    const cancel = clock.after(ms, end)
    wake?.addEventListener('abort', end)
    if (wake?.aborted) end()
  })
