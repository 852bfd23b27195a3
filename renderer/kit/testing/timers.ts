import { onTestFinished, vi } from 'vitest'

/**
 * No timer that is set from now on runs by itself, however long real keys and pointers take to arrive. They run when
 * the test calls the answer, or when it ends.
 */
export function holdTimers() {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  function letGo() {
    if (vi.isFakeTimers()) vi.runOnlyPendingTimers()
    vi.useRealTimers()
  }
  onTestFinished(letGo)
  return letGo
}
