/** Lets a frame change its height only so often: each change moves everything around it. */
import type { Clock } from '#core/clock.ts'

const most = 20
const windowMs = 5000

export type HeightLimiter = ReturnType<typeof createHeightLimiter>

export function createHeightLimiter(apply: (height: number) => void, clock: Pick<Clock, 'elapsed' | 'after'>) {
  let changes: number[] = []
  let current: number | null = null
  let waiting: { height: number; cancel(): void } | null = null

  function push(height: number): void {
    if (waiting) {
      // The timer stays as it is; only the newest height survives the wait.
      waiting.height = height
      return
    }
    if (height === current) return
    const now = clock.elapsed()
    changes = changes.filter((at) => now - at < windowMs)
    if (changes.length >= most) {
      // Fires 1 ms after the oldest change has left the window: with that change at 0 and now at
      // 200, in 4801 ms.
      const cancel = clock.after(windowMs - (now - changes[0]!) + 1, () => {
        const { height } = waiting!
        // Cleared before push, which would otherwise just store the height again and apply
        // nothing.
        waiting = null
        push(height)
      })
      waiting = { height, cancel }
      return
    }
    changes.push(now)
    current = height
    apply(height)
  }

  return {
    push,
    stop() {
      waiting?.cancel()
      waiting = null
    },
  }
}

/**
 * Rounds up, so 100.2 becomes 101. If `most` is below `least`, `least` wins.
 */
export const clampFrameHeight = (height: number, least: number, most: number): number =>
  Math.min(Math.max(Math.ceil(height), least), Math.max(least, most))
