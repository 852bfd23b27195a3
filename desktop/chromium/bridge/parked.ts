/**
 * Large values beside the wire: the host parks a body, the page that it is for fetches it, once. Through the browser's
 * own network code that is several times faster than through its debugging pipe.
 */
import { randomBytes } from 'node:crypto'
import type { Clock } from '#core/clock.ts'

export const parkedPath = '/_parked/'

/** A page that never comes for its body is gone or broken. */
const patience = 60_000

export interface Parked {
  /** Answers the path at which the page finds it. */
  park(page: object, body: string): string
  /** Gives a body to the page that it is for, and forgets it; null for everybody else. */
  take(page: object | null, path: string): string | null
}

export function createParked(clock: Clock): Parked {
  const bodies = new Map<string, { page: object; body: string; forget(): void }>()
  return {
    park(page, body) {
      const path = parkedPath + randomBytes(16).toString('hex')
      const forget = clock.after(patience, () => void bodies.delete(path))
      bodies.set(path, { page, body, forget })
      return path
    },
    take(page, path) {
      const parked = bodies.get(path)
      if (!parked || parked.page !== page) return null
      bodies.delete(path)
      parked.forget()
      return parked.body
    },
  }
}
