/** Keeps what people entrust to the platform so that its store tells nobody anything: the key lies in a file of its own. */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { secretIn } from './secretFile.ts'

export type Seal = ReturnType<typeof createSeal>

/** Without a folder nothing can be opened again by another process. */
export function createSeal(folder: string | null) {
  const key = folder ? secretIn(join(folder, 'seal'), () => randomBytes(32)) : randomBytes(32)
  return {
    seal(text: string): string {
      const once = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key, once)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([once, cipher.getAuthTag(), body]).toString('base64')
    },
    /** Throws when the key is another one by now. */
    open(sealed: string): string {
      const data = Buffer.from(sealed, 'base64')
      const decipher = createDecipheriv('aes-256-gcm', key, data.subarray(0, 12), { authTagLength: 16 })
      decipher.setAuthTag(data.subarray(12, 28))
      return Buffer.concat([decipher.update(data.subarray(28)), decipher.final()]).toString('utf8')
    },
  }
}
