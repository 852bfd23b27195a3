/**
 * Large values beside the wire: the host parks a body, the page that it is for fetches it, once. Through the browser's
 * own network code that is several times faster than through its debugging pipe.
 */
import { randomBytes } from 'node:crypto'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { Clock } from '#core/clock.ts'

export const parkedPath = '/_parked/'

/** The browser takes long over every byte that it is handed: packing lightly and unpacking cost less than they save. */
const pack = (body: string | Uint8Array) => promisify(gzip)(body, { level: 1, chunkSize: 1024 * 1024 })

/** A page that never comes for its body is gone or broken. */
const patience = 60_000

export interface Parked {
  /** Answers the path at which the page finds it; `gone` is called when nothing is kept for it any more. */
  park(page: object, body: string | Uint8Array, gone: () => void): string
  /** Gives a body, as gzip, to the page that it is for, and forgets it; null for everybody else. */
  take(page: object | null, path: string): Promise<Uint8Array> | null
}

export function createParked(clock: Clock): Parked {
  const bodies = new Map<string, { page: object; body: Promise<Uint8Array>; gone(): void; forget(): void }>()
  return {
    park(page, body, gone) {
      const path = parkedPath + randomBytes(16).toString('hex')
      const forget = clock.after(patience, () => {
        bodies.delete(path)
        gone()
      })
      // It is packed while the page hears of it and asks.
      bodies.set(path, { page, body: pack(body), gone, forget })
      return path
    },
    take(page, path) {
      const parked = bodies.get(path)
      if (!parked || parked.page !== page) return null
      bodies.delete(path)
      parked.forget()
      parked.gone()
      return parked.body
    },
  }
}
