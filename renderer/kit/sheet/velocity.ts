/** How fast a finger goes at the moment when it lets go, out of the places where it has been. */

/** In ms: older places say nothing about now, and a finger that has rested this long has no speed. */
const HORIZON = 70
const STALE = 40
const FASTEST = 8
const CAPACITY = 20

type Times = Float64Array | readonly number[]

const sum = (count: number, term: (at: number) => number) => {
  let total = 0
  for (let at = 0; at < count; at++) total += term(at)
  return total
}

/** The slope at the newest of the places: of a parabola through them, or of a line while there are few. */
export function estimateVelocity(times: Times, values: Times): number {
  const count = times.length
  if (count < 2) return 0
  if (count < 4) return lineSlope(times, values)
  const newest = times[count - 1]!
  const since = (at: number) => times[at]! - newest
  const [s1, s2, s3, s4] = [1, 2, 3, 4].map((power) => sum(count, (at) => since(at) ** power)) as [
    number,
    number,
    number,
    number,
  ]
  const [t0, t1, t2] = [0, 1, 2].map((power) => sum(count, (at) => values[at]! * since(at) ** power)) as [
    number,
    number,
    number,
  ]
  const determinant = count * (s2 * s4 - s3 ** 2) - s1 * (s1 * s4 - s3 * s2) + s2 * (s1 * s3 - s2 ** 2)
  if (Math.abs(determinant) < 1e-9) return lineSlope(times, values)
  return (count * (t1 * s4 - s3 * t2) - t0 * (s1 * s4 - s3 * s2) + s2 * (s1 * t2 - t1 * s2)) / determinant
}

function lineSlope(times: Times, values: Times): number {
  const count = times.length
  const time = sum(count, (at) => times[at]!) / count
  const value = sum(count, (at) => values[at]!) / count
  const spread = sum(count, (at) => (times[at]! - time) ** 2)
  return spread === 0 ? 0 : sum(count, (at) => (times[at]! - time) * (values[at]! - value)) / spread
}

export interface VelocityTracker {
  add(time: number, value: number): void
  velocity(now: number): number
  reset(): void
}

/** It makes nothing anew while the finger moves. */
export function createVelocityTracker(): VelocityTracker {
  const times = new Float64Array(CAPACITY)
  const values = new Float64Array(CAPACITY)
  let count = 0
  return {
    add(time, value) {
      if (count && time <= times[count - 1]!) return
      if (count === CAPACITY) {
        times.copyWithin(0, 1)
        values.copyWithin(0, 1)
        count--
      }
      times[count] = time
      values[count++] = value
    },
    velocity(now) {
      if (count < 2 || now - times[count - 1]! > STALE) return 0
      const first = times.findIndex((time) => time >= times[count - 1]! - HORIZON)
      const speed = estimateVelocity(times.subarray(first, count), values.subarray(first, count))
      return Math.min(FASTEST, Math.max(-FASTEST, speed))
    },
    reset() {
      count = 0
    },
  }
}
