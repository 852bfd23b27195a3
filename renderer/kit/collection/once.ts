/** Many calls in one task make one run, at its end. */
export function oncePerTask(run: () => void): () => void {
  let queued = false
  return () => {
    if (queued) return
    queued = true
    queueMicrotask(() => {
      queued = false
      run()
    })
  }
}
