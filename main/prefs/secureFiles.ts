/**
 * Files that hold keys of the person's, readable with their account on this computer alone. There is no other way to a
 * stored secret, and what passes here is known to the redaction from then on.
 */
import { readFileSync } from 'node:fs'
import type { Shell } from '#desktop/shell.ts'
import { writePrivateFile } from '#main/files/files.ts'
import type { Redaction } from '#main/secrets/redaction.ts'

export interface SecureFilesNeeds {
  shell: Pick<Shell, 'secrets'>
  secrets: Pick<Redaction, 'registerSecret'>
}

export type SecureFiles = ReturnType<typeof createSecureFiles>

export function createSecureFiles({ shell, secrets }: SecureFilesNeeds) {
  let lastWrite: Promise<unknown> = Promise.resolve()

  const unavailable = () => new Error('Secure storage unavailable')

  /** Names don't count: which service a key is for may be said. */
  function registerAll(value: unknown) {
    if (typeof value === 'string') secrets.registerSecret(value)
    else if (typeof value === 'object' && value !== null) for (const part of Object.values(value)) registerAll(part)
  }

  return {
    secureStorageAvailable: () => shell.secrets.available(),

    /** What a file holds, for the caller to check; undefined when there is none. Throws when it can't be read. */
    async readSecureFile(path: string): Promise<unknown> {
      let data: Uint8Array
      try {
        data = readFileSync(path)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
        throw error
      }
      const text = await shell.secrets.decrypt(data)
      if (text === 'unavailable') throw unavailable()
      if (text === 'unreadable') throw new Error('Stored secrets can’t be decrypted')
      const value: unknown = JSON.parse(text)
      registerAll(value)
      return value
    },

    /** Throws when there is no secure storage: then nothing is written. The last call decides what a file holds. */
    writeSecureFile(path: string, value: unknown): Promise<void> {
      registerAll(value)
      const text = JSON.stringify(value)
      const written = lastWrite.then(async () => {
        const data = await shell.secrets.encrypt(text)
        if (data === 'unavailable') throw unavailable()
        writePrivateFile(path, data)
      })
      lastWrite = written.catch(() => {})
      return written
    },
  }
}
