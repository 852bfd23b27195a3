/** When a check-in comes. */
export const soonChoices = ['20m', '1h', 'evening', 'morning', 'custom'] as const
export type Soon = (typeof soonChoices)[number]

const minuteMs = 60_000

function atHour(now: number, days: number, hour: number): Date {
  const at = new Date(now)
  at.setDate(at.getDate() + days)
  at.setHours(hour, 0, 0, 0)
  return at
}

/** Null for a time of the person's own that isn't one, or has passed. */
export function fireTime(soon: Soon, custom: string, now = Date.now()): Date | null {
  if (soon === '20m') return new Date(now + 20 * minuteMs)
  if (soon === '1h') return new Date(now + 60 * minuteMs)
  if (soon === 'morning') return atHour(now, 1, 9)
  if (soon === 'evening') {
    const today = atHour(now, 0, 18)
    return today.getTime() - now > minuteMs ? today : atHour(now, 1, 18)
  }
  const at = new Date(custom)
  return at.getTime() > now ? at : null
}

/** As a field for date and time takes it, by the clock on the wall. */
export function localInputTime(time: number): string {
  const at = new Date(time)
  const two = (value: number) => `${value}`.padStart(2, '0')
  const day = `${at.getFullYear()}-${two(at.getMonth() + 1)}-${two(at.getDate())}`
  return `${day}T${two(at.getHours())}:${two(at.getMinutes())}`
}
