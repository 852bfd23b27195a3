/** How a sheet settles: a spring, worked out ahead so that the browser can play it without any script. */

/** Both by the time since it began, in ms: how far it is from where it settles, in px, and how fast it goes. */
export interface Spring {
  position(time: number): number
  velocity(time: number): number
}

/** `response`: its period in seconds. `from`: where it begins, seen from where it settles. `speed`: px a ms. */
export function springMotion(response: number, damping: number, from: number, speed: number): Spring {
  const omega = (2 * Math.PI) / (response * 1000)
  if (Math.abs(damping - 1) < 1e-6) {
    const rate = speed + omega * from
    return {
      position: (t) => Math.exp(-omega * t) * (from + rate * t),
      velocity: (t) => Math.exp(-omega * t) * (rate - omega * (from + rate * t)),
    }
  }
  if (damping < 1) {
    const decay = damping * omega
    const wave = omega * Math.sqrt(1 - damping ** 2)
    const sine = (speed + decay * from) / wave
    const at = (t: number, cosineShare: number, sineShare: number) =>
      Math.exp(-decay * t) * (cosineShare * Math.cos(wave * t) + sineShare * Math.sin(wave * t))
    return {
      position: (t) => at(t, from, sine),
      velocity: (t) => at(t, sine * wave - decay * from, -(from * wave + decay * sine)),
    }
  }
  const spread = Math.sqrt(damping ** 2 - 1)
  const fast = -omega * (damping + spread)
  const slow = -omega * (damping - spread)
  const slowShare = (speed - fast * from) / (slow - fast)
  const fastShare = from - slowShare
  return {
    position: (t) => slowShare * Math.exp(slow * t) + fastShare * Math.exp(fast * t),
    velocity: (t) => slowShare * slow * Math.exp(slow * t) + fastShare * fast * Math.exp(fast * t),
  }
}

const LONGEST_MS = 10_000

/** Until it is within half a pixel and hardly moves. */
export function settleDuration({ position, velocity }: Spring): number {
  for (let time = 0; time < LONGEST_MS; time++) {
    if (Math.abs(position(time)) <= 0.5 && Math.abs(velocity(time)) <= 0.02) return time
  }
  return LONGEST_MS
}

/** A curve of numbers as an easing. The browser spreads them evenly over the time. */
export const linearEasing = (values: readonly number[]) =>
  `linear(${values.map((value) => String(Math.round(value * 10_000) / 10_000)).join(', ')})`

const SAMPLE_MS = 1000 / 120

export function springEasing({ position }: Spring, from: number, to: number, duration: number): string {
  const distance = to - from
  if (Math.abs(distance) < 1e-6) return 'linear'
  const values: number[] = []
  for (let time = 0; time < duration; time += SAMPLE_MS) values.push(1 + position(time) / distance)
  return linearEasing([...values, 1])
}
