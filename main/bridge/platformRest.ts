/** Leaves a platform that can't be reached in peace: every page and every timer would go on knocking. */
import type { Clock } from '#core/clock.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import { neverArrived } from './network.ts'

const patience = 3
const firstRestMs = 5_000
const longestRestMs = 60_000

/** Nothing was sent. */
export class RestingError extends Error {}

export function createPlatformRest(clock: Clock) {
  let failures = 0
  let nextRestMs = firstRestMs
  let restsUntil = 0
  /** Failures of requests that had begun before the last rest say nothing new. */
  let era = {}

  function end() {
    failures = 0
    nextRestMs = firstRestMs
    restsUntil = 0
    era = {}
  }

  return {
    /** Begins anew: somebody signs in, or the computer wakes up. */
    end,
    guard:
      (fetch: Fetch): Fetch =>
      async (url, options) => {
        if (clock.elapsed() < restsUntil) throw new RestingError('The platform could not be reached just now')
        const own = era
        try {
          const answer = await fetch(url, options)
          if (own === era) end()
          return answer
        } catch (error) {
          if (own === era && neverArrived(error) && ++failures >= patience) {
            restsUntil = clock.elapsed() + nextRestMs
            nextRestMs = Math.min(nextRestMs * 2, longestRestMs)
            era = {}
          }
          throw error
        }
      },
  }
}
