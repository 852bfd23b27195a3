import { createHash } from 'node:crypto'
import { mkdir, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/**
 * Which folders the person trusts. Nobody else ever adds one. Each is a small file of its own, outside the store, so
 * that all Engines see the same and two that write at once can't undo each other.
 */
export interface Trust {
  /** `folder` is a real path, here and below. */
  isTrusted(folder: string): Promise<boolean>
  set(folder: string, trusted: boolean): Promise<void>
}

export function createTrust(place: string): Trust {
  const fileOf = (folder: string) => join(place, createHash('sha256').update(folder).digest('hex'))
  return {
    isTrusted: (folder) =>
      stat(fileOf(folder)).then(
        () => true,
        () => false,
      ),
    async set(folder, trusted) {
      if (!trusted) return rm(fileOf(folder), { force: true })
      await mkdir(place, { recursive: true, mode: 0o700 })
      await writeFile(fileOf(folder), `${folder}\n`, { mode: 0o600 })
    },
  }
}
