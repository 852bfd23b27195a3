/** Answers what `work` does, but rejects as soon as the signal says that the turn is over. */
export function whileOn<Value>(signal: AbortSignal, work: Promise<Value>): Promise<Value> {
  return new Promise((done, failed) => {
    const stop = () => failed(signal.reason)
    if (signal.aborted) stop()
    signal.addEventListener('abort', stop, { once: true })
    work.then(done, failed).finally(() => signal.removeEventListener('abort', stop))
  })
}
