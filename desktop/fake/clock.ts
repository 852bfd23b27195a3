import { createTestClock, type TestClock } from '#core/clock.ts'

export interface SleepingClock extends TestClock {
  /** The wall clock goes on while no timer does, as when the computer sleeps. */
  sleep(ms: number): void
}

export function createSleepingClock(start?: number): SleepingClock {
  const awake = createTestClock(start)
  let asleep = 0
  return {
    now: () => awake.now() + asleep,
    after: awake.after,
    advance: awake.advance,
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
