import { createTestClock, type TestClock } from '#core/clock.ts'

export interface SleepingClock extends TestClock {
  /** The wall clock goes on while no timer does, as when the computer sleeps. */
  sleep(ms: number): void
}

/** All that follows from promises is done, however long the chain: this comes after the last of them. */
const done = () => new Promise<void>((ready) => void setImmediate(ready))

export function createSleepingClock(start?: number): SleepingClock {
  const awake = createTestClock(start)
  const due = new Map<object, number>()
  let asleep = 0
  return {
    now: () => awake.now() + asleep,
    elapsed: awake.elapsed,
    set: (now) => awake.set(now - asleep),
    after(ms, run) {
      const timer = {}
      due.set(timer, awake.now() + Math.max(0, ms))
      const cancel = awake.after(ms, () => {
        due.delete(timer)
        run()
      })
      return () => {
        due.delete(timer)
        cancel()
      }
    },
    async advance(ms) {
      const end = awake.now() + ms
      await done()
      for (let next = Math.min(...due.values()); next <= end; next = Math.min(...due.values())) {
        await awake.advance(Math.max(0, next - awake.now()))
        await done()
      }
      await awake.advance(end - awake.now())
    },
    sleep: (ms) => {
      asleep += ms
    },
    get waiting() {
      return awake.waiting
    },
  }
}

/** The next moment in which something can arrive from the browser. */
export const soon = () => Promise.resolve()

/** Something that a person, a page or the computer does. Completes when the host has heard, and what it did at once is done. */
export type Act<Given extends unknown[] = []> = (...given: Given) => Promise<void>

export function createActs(clock: TestClock) {
  return <Given extends unknown[]>(happens: (...given: Given) => unknown): Act<Given> =>
    async (...given) => {
      // What is on its way arrives first.
      await clock.advance(0)
      await happens(...given)
      await clock.advance(0)
    }
}
