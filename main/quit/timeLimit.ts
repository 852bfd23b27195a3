import type { Clock } from '#core/clock.ts'

/** The promise's answer, or `otherwise` when it fails or `ms` have passed. It goes on by itself. */
export const withTimeout = <Answer, Otherwise>(
  clock: Clock,
  promise: Promise<Answer>,
  ms: number,
  otherwise: Otherwise,
): Promise<Answer | Otherwise> =>
  new Promise((done) => {
    const cancel = clock.after(ms, () => done(otherwise))
    promise.then(done, () => done(otherwise)).finally(cancel)
  })
