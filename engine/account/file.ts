import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

/** What all Engines of a person know of the account. */
export interface Saved {
  /** Another one after every change of who is signed in, or is about to be. */
  revision: string
  /** A sign-in has begun and may bring an account. */
  claimed: boolean
  account: SavedAccount | null
}

export interface SavedAccount {
  id: string
  name: string | null
  session: string
  /** Until when the key for requests lasts, and until when another one can be had. */
  accessUntil: number
  refreshUntil: number
  /** The platform takes the keys no more. */
  revoked: boolean
  keys: string
}

export const newRevision = () => randomBytes(12).toString('base64url')

/** Before anybody has signed in all Engines must give the same answer, too. */
const nobody: Saved = { revision: 'none', claimed: false, account: null }

/** Replaced whole, so that whoever reads sees one moment, without asking anybody. */
export function accountFile(path: string) {
  return {
    read(): Saved {
      try {
        return JSON.parse(readFileSync(path, 'utf8'))
      } catch {
        return nobody
      }
    },
    write(saved: Saved) {
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
      writeFileSync(`${path}.new`, JSON.stringify(saved), { mode: 0o600 })
      renameSync(`${path}.new`, path)
    },
  }
}
