/**
 * Where keys lie at rest: sealed with one key of ours in the system's keyring, so that the file they stand in tells
 * nobody anything.
 */
import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto'
import { createRequire } from 'node:module'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import type { Run } from '#engine/run/run.ts'
import { createLock } from '#engine/store/lock.ts'

export interface Box {
  /**
   * Rejects when there is no keyring. `asks`: somebody has just signed in, so they may be asked for its password, also
   * when they have refused it before. Otherwise it never waits for anybody. `isHarmless`: what is kept opens nothing
   * outside this computer, so it may lie open where there is no keyring.
   */
  seal(text: string, asks: boolean, isHarmless?: boolean): Promise<string>
  /** Null when the keyring is away, or holds another key by now. */
  open(sealed: string): Promise<string | null>
}

export interface BoxNeeds {
  run: Pick<Run, 'program'>
  clock: Clock
  /** Where all Engines of a person agree on who asks for the keyring's password. */
  folder: string
  /** Keeps texts as they are, without asking the keyring. */
  asFile: boolean
}

/** Somebody may be asked for the keyring's password, and look for it first. */
const longestMs = 600_000
const againMs = 10_000
const asItIs = 'plain:'

/** Nobody was there to ask: the keyring may start later than we do. Everything else counts as a refusal. */
const isAway = (error: Error) => /DBus error|provider found/.test(error.message)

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

export function createBox({ run, clock, folder, asFile }: BoxNeeds): Box {
  let key: Buffer | null = null
  /** The one question that is open. Whoever comes meanwhile waits for the same answer. */
  let asking: Promise<Buffer> | null = null
  /** Until when a keyring that was away is left alone. */
  let restsUntil = Number.NEGATIVE_INFINITY
  const alone = createLock(join(folder, 'keyring-lock'), clock, { againMs: 250, patienceMs: longestMs })
  /** Another text after each refusal; none after a yes. */
  const refusal = join(folder, 'keyring-refused')
  const refusedBefore = lastRefusal()

  function lastRefusal() {
    try {
      return readFileSync(refusal, 'utf8')
    } catch {
      return null
    }
  }

  /** Whether the person has refused the password since this Engine runs, to whichever Engine. */
  function wasRefused() {
    const last = lastRefusal()
    return last !== null && last !== refusedBefore
  }

  function noteRefusal() {
    try {
      writeFileSync(refusal, randomUUID(), { mode: 0o600 })
    } catch {
      // Then at least this Engine remembers.
      restsUntil = Number.POSITIVE_INFINITY
    }
  }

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

  async function theKey(anew: boolean) {
    if (key) return key
    asking ??= ask(anew).finally(() => {
      asking = null
    })
    key = await asking
    return key
  }

  async function ask(anew: boolean) {
    const mayAsk = () => anew || (clock.elapsed() >= restsUntil && !wasRefused())
    const rests = new Error('The keyring gave no key before.')
    if (!mayAsk()) throw rests
    return alone(async () => {
      // Another Engine may have asked meanwhile.
      if (!mayAsk()) throw rests
      try {
        const read = await readKey()
        rmSync(refusal, { force: true })
        return read
      } catch (error) {
        if (isAway(error as Error)) restsUntil = clock.elapsed() + againMs
        else noteRefusal()
        throw error
      }
    })
  }

  return {
    async seal(text, asks, isHarmless = false) {
      const found =
        asFile || !asks ? key : await theKey(true).catch((error) => (isHarmless ? null : Promise.reject(error)))
      if (!found) {
        if (asFile || isHarmless) return asItIs + text
        throw new Error('The keyring is locked.')
      }
      const once = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', found, once)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([once, cipher.getAuthTag(), body]).toString('base64')
    },
    async open(sealed) {
      if (sealed.startsWith(asItIs)) return sealed.slice(asItIs.length)
      try {
        const data = Buffer.from(sealed, 'base64')
        const decipher = createDecipheriv('aes-256-gcm', await theKey(false), data.subarray(0, 12), {
          authTagLength: 16,
        })
        decipher.setAuthTag(data.subarray(12, 28))
        return Buffer.concat([decipher.update(data.subarray(28)), decipher.final()]).toString('utf8')
      } catch {
        return null
      }
    },
  }
}
