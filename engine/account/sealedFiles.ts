/**
 * Secrets that all Engines share. Each lies sealed in a file of its own that is read whenever it counts, and is bound to the
 * address that it was saved for: whoever changes the address gets none.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { z } from '#core/schema.ts'
import { writeWhole } from '#engine/store/whole.ts'

const Kept = z.object({ address: z.string(), key: z.string() })

export function createSealedFiles(folder: string) {
  // Names may differ in their capitals alone, which not every disk tells apart.
  const fileOf = (name: string) => join(folder, `${Buffer.from(name).toString('hex')}.json`)
  return {
    fileOf,
    /** Null when there is none for that address. */
    read(name: string, address: string): string | null {
      try {
        const kept = Kept.parse(JSON.parse(readFileSync(fileOf(name), 'utf8')))
        return kept.address === address ? kept.key : null
      } catch {
        return null
      }
    },
    write: (name: string, address: string, key: string): void =>
      writeWhole(fileOf(name), JSON.stringify({ address, key })),
    remove: (name: string): void => rmSync(fileOf(name), { force: true }),
  }
}
