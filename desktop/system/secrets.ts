/** Texts that only this person's account on this computer can read again. */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { type Clock, pause, systemClock } from '#core/clock.ts'
import type { Secrets } from '#desktop/shell.ts'
import { createKeyReader, type ReadKey } from './keyring.ts'

export interface SecretsNeeds {
  system?: string
  clock?: Clock
  readKey?: ReadKey
  /** Hears once why there is no keyring. */
  log?(line: string): void
}

/** How long a caller waits. A keyring that opens later serves the next one. */
const patienceMs = 5_000
/**
 * Counted from the failure, not from the question.
 */
const againMs = 10_000

/** Version 1: this byte, 12 bytes that are never used twice, 16 that seal the rest, the encrypted text. */
const version = 1
const headLength = 1 + 12 + 16

export function createSecrets(needs: SecretsNeeds = {}): Secrets {
  const { system = process.platform, clock = systemClock, log = () => {} } = needs
  const { readKey = createKeyReader('Ridavuz') } = needs
  const store = system === 'darwin' ? 'keychain' : system === 'win32' ? 'credential_manager' : 'secret_service'
  let key: Uint8Array | null = null
  // The one open question, shared by whoever calls in the meantime.
  let asked: Promise<void> | null = null
  // So far back that the first call may ask at once.
  let failedAt = Number.NEGATIVE_INFINITY
  let told = false

  // A failed read is handled here and does not reject, so callers look at `key` and not for an
  // error.
  function ask() {
    asked ??= readKey()
      .then(
        (read) => {
          key = read
        },
        (error: Error) => {
          failedAt = clock.elapsed()
          if (!told) log(`No keyring, so no secrets are kept: ${error.message}`)
          told = true
        },
      )
      .finally(() => {
        asked = null
      })
    return asked
  }

  async function openKey(): Promise<Uint8Array | null> {
    // Giving up does not cancel the question: a key that comes after 7 seconds misses the caller
    // who waited 5, but is kept for the next. Within 10 seconds of a failure nobody waits, and the
    // answer is null at once.
    if (!key && clock.elapsed() - failedAt >= againMs) await Promise.race([ask(), pause(clock, patienceMs)])
    return key
  }

  return {
    available: async () => (await openKey()) !== null,
    get backend() {
      // Tells what is known without asking, so it stays 'none' until another call has brought the
      // key.
      return key ? store : 'none'
    },
    async encrypt(text) {
      const opened = await openKey()
      if (!opened) return 'unavailable'
      const once = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', opened, once)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      // `decrypt` cuts by this order: version at 0, random bytes at 1 to 12, seal at 13 to 28,
      // text from 29.
      return new Uint8Array(Buffer.concat([Buffer.from([version]), once, cipher.getAuthTag(), body]))
    },
    async decrypt(data) {
      const opened = await openKey()
      if (!opened) return 'unavailable'
      // Comes before the cuts below, which need a whole head. Exactly 29 bytes pass: that is an
      // empty text.
      if (data[0] !== version || data.length < headLength) return 'unreadable'
      const decipher = createDecipheriv('aes-256-gcm', opened, data.subarray(1, 13), { authTagLength: 16 })
      decipher.setAuthTag(data.subarray(13, headLength))
      try {
        // `final` throws when the seal does not fit the key, the random bytes or the text, so
        // nothing that `update` gave gets out unchecked.
        return Buffer.concat([decipher.update(data.subarray(headLength)), decipher.final()]).toString('utf8')
      } catch {
        return 'unreadable'
      }
    },
  }
}
