/**
 * Where keys lie at rest: sealed with one key of ours in the system's keyring, so that the file they stand in tells
 * nobody anything.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { createRequire } from 'node:module'
import type { Clock } from '#core/clock.ts'
import type { Run } from '#engine/run/run.ts'

export interface Box {
  /** Rejects when there is no keyring. */
  seal(text: string): Promise<string>
  /** Null when the keyring is away, or holds another key by now. */
  open(sealed: string): Promise<string | null>
}

export interface BoxNeeds {
  run: Pick<Run, 'program'>
  clock: Clock
  /** Keeps texts as they are, without asking the keyring. */
  asFile: boolean
  /** Whether what is kept opens nothing outside this computer. Then it may lie open where there is no keyring. */
  isHarmless(): boolean
}

/** Somebody may be asked for the keyring's password. */
const longestMs = 20_000
const againMs = 10_000
const asItIs = 'plain:'

/**
 * The keyring's library blocks its thread for as long as the keyring is silent, so it runs in a process of its own.
 * Without the option for Linux it would fall back, silently, to a store that a restart empties. The key is read again
 * after it was written: only what really lies there may lock anything.
 */
const program = `
const { Entry } = require(process.argv[1])
const entry = new Entry('Ridavuz', 'account key', { linux: { store: 'secret-service' } })
const made = require('node:crypto').randomBytes(32).toString('base64')
if (entry.getPassword() === null) entry.setPassword(made)
process.stdout.write(entry.getPassword() ?? '')
`

export function createBox({ run, clock, asFile, isHarmless }: BoxNeeds): Box {
  let known: Promise<Buffer> | null = null
  let failedAt = Number.NEGATIVE_INFINITY

  async function readKey() {
    const library = createRequire(import.meta.url).resolve('@napi-rs/keyring')
    const { output, errors } = await run.program({
      file: process.execPath,
      args: ['-e', program, library],
      folder: '/',
      timeLimit: longestMs,
    })
    const read = Buffer.from(output.toString(), 'base64')
    if (read.length === 32) return read
    throw new Error(/^Error: (.*)$/m.exec(errors)?.[1] ?? 'The keyring gave no key.')
  }

  function theKey() {
    if (!known && clock.now() - failedAt < againMs) return Promise.reject(new Error('The keyring was away just now.'))
    known ??= readKey().catch((error) => {
      known = null
      failedAt = clock.now()
      throw error
    })
    return known
  }

  return {
    async seal(text) {
      const key = asFile ? null : await theKey().catch((error) => (isHarmless() ? null : Promise.reject(error)))
      if (!key) return asItIs + text
      const once = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key, once)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([once, cipher.getAuthTag(), body]).toString('base64')
    },
    async open(sealed) {
      if (sealed.startsWith(asItIs)) return sealed.slice(asItIs.length)
      try {
        const data = Buffer.from(sealed, 'base64')
        const decipher = createDecipheriv('aes-256-gcm', await theKey(), data.subarray(0, 12), { authTagLength: 16 })
        decipher.setAuthTag(data.subarray(12, 28))
        return Buffer.concat([decipher.update(data.subarray(28)), decipher.final()]).toString('utf8')
      } catch {
        return null
      }
    },
  }
}
