import type { Clock } from '#core/clock.ts'

/** What it was asked for may take more: a result can hold pictures. */
export const longestMessage = 32 * 1024 * 1024

/** So much a server may say in a minute that nobody has asked for. */
const mostInMinute = 16 * 1024 * 1024
/** Each piece costs time, however short it is. */
const least = 400

/** Counts what costs only time to read. A server that floods us with it has to go, before it keeps the Engine busy. */
export function createNoise(clock: Clock) {
  let since = clock.elapsed()
  let heard = 0
  return {
    isTooMuch(length: number) {
      if (clock.elapsed() - since > 60_000) {
        since = clock.elapsed()
        heard = 0
      }
      heard += Math.max(length, least)
      return heard > mostInMinute
    },
  }
}
