import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { z } from '#core/schema.ts'

const SavedAccount = z.object({
  id: z.string(),
  name: z.string().nullable(),
  /** Older Engines write none. */
  organization: z.string().nullish(),
  session: z.string(),
  /** Until when the key for requests lasts, and until when another one can be had. */
  accessUntil: z.number(),
  refreshUntil: z.number(),
  /** The platform takes the keys no more. */
  revoked: z.boolean(),
  keys: z.string(),
})
export type SavedAccount = z.infer<typeof SavedAccount>

/** What all Engines of a person know of the account. */
const Saved = z.object({
  /** Another one after every change of who is signed in, or is about to be. */
  revision: z.string(),
  /** A sign-in has begun and may bring an account. */
  claimed: z.boolean(),
  account: SavedAccount.nullable(),
  /** The file could not be read, and nobody has signed in or out since. */
  lost: z.literal(true).optional(),
})
export type Saved = z.infer<typeof Saved>

export const newRevision = () => randomBytes(12).toString('base64url')

/** Before anybody has signed in all Engines must give the same answer, too. */
const nobody: Saved = { revision: 'none', claimed: false, account: null }

/** Taken for signed out, a person would lose what they have written. */
const lost: Saved = { revision: 'lost', claimed: false, account: null, lost: true }

/** Replaced whole, so that whoever reads sees one moment, without asking anybody. */
export function accountFile(path: string) {
  return {
    read(): Saved {
      try {
        return Saved.parse(JSON.parse(readFileSync(path, 'utf8')))
      } catch (error) {
        return (error as NodeJS.ErrnoException).code === 'ENOENT' ? nobody : lost
      }
    },
    write(saved: Saved) {
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
      writeFileSync(`${path}.new`, JSON.stringify(saved), { mode: 0o600, flush: true })
      renameSync(`${path}.new`, path)
    },
  }
}
