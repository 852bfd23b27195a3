/** Runs what a page wants done, which may take a while or fail. */
import type { ChangeSource } from '#renderer/kit/core/types.ts'
import { runWithSource } from './source.ts'

const handled = new WeakSet<object>()

/** An action that returns this promise counts as done: whoever made the promise looks after it. */
export function markHandledPromise<Value extends object>(promise: Value): Value {
  handled.add(promise)
  return promise
}

export const isThenable = (value: unknown): value is PromiseLike<unknown> =>
  typeof (value as PromiseLike<unknown> | null)?.then === 'function' && !handled.has(value as object)

export interface ActionOutcome {
  pending(on: boolean): void
  done(): void
  failed(reason: unknown): void
}

export function runAction(
  handler: (details: { source: ChangeSource }) => unknown,
  source: ChangeSource,
  { pending, done, failed }: ActionOutcome,
): void {
  let result: unknown
  try {
    result = handler({ source })
  } catch (error) {
    failed(error)
    return
  }
  const finish = () => runWithSource(source, done)
  if (!isThenable(result)) {
    finish()
    return
  }
  pending(true)
  result.then(
    () => {
      pending(false)
      finish()
    },
    (reason) => {
      pending(false)
      failed(reason)
    },
  )
}
