/** The pauses of a loop that must notice at once when something has happened. */
import type { Clock } from '#core/clock.ts'

/** Not everything that ends tells of it. */
const lookMs = 5000

export type Rest = ReturnType<typeof createRest>

export function createRest(clock: Clock) {
  const waiting = new Set<() => void>()
  let paused = false

  const wakeUp = () => {
    for (const go of [...waiting]) go()
  }
  const wait = (ms: number) =>
    new Promise<void>((done) => {
      const end = () => {
        waiting.delete(end)
        cancel()
        done()
      }
      const cancel = clock.after(ms, end)
      waiting.add(end)
    })

  return {
    /** Waits the given time, or until something has happened. */
    sleep: (ms: number) => wait(ms),
    wakeUp,
    get paused() {
      return paused
    },
    setPaused(next: boolean) {
      if (next === paused) return
      paused = next
      wakeUp()
    },
    async waitWhilePaused(over: () => boolean) {
      while (paused && !over()) await wait(lookMs)
    },
  }
}
