/** An `AbortSignal`, as every runtime has it. */
interface Stop {
  readonly aborted: boolean
  readonly reason: unknown
  addEventListener(event: 'abort', stop: () => void, options: { once: true }): void
  removeEventListener(event: 'abort', stop: () => void): void
}

/** Answers what `work` does, but rejects as soon as the signal says that nobody wants it any more. */
export function whileOn<Value>(signal: Stop, work: Promise<Value>): Promise<Value> {
  return new Promise((done, failed) => {
    const stop = () => failed(signal.reason)
    if (signal.aborted) stop()
    signal.addEventListener('abort', stop, { once: true })
    work.then(done, failed).finally(() => signal.removeEventListener('abort', stop))
  })
}
