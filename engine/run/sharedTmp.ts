import { mkdtempSync } from 'node:fs'
import { chmod, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { foldersLeft, inUse, ownFolder } from './temporary.ts'

/** So long programs may live on whose Engine has died. */
const longestDying = 5000

interface Shared {
  folder: string
  /** How many programs are at work there. */
  users: number
  isForgotten: boolean
}

/**
 * The `/tmp` that the programs of a conversation share, as long as the Engine runs. Links in there can lead anywhere, and
 * whoever works there could change them at any moment: so it is removed only when nobody does.
 */
export function createSharedTmp(clock: Clock) {
  const all = new Map<string, Shared>()
  let hasTidied = false

  function tidyLater() {
    if (hasTidied) return
    hasTidied = true
    clock.after(longestDying, async () => {
      for (const left of foldersLeft('tmp')) await remove(left)
    })
  }

  return {
    /** Null where none can be made: then each program begins with an empty one. */
    enter(conversation: string): { folder: string; leave(): void } | null {
      try {
        const make = () => ({ folder: mkdtempSync(join(ownFolder('tmp'), '-')), users: 0, isForgotten: false })
        const shared = all.get(conversation) ?? make()
        const { folder } = shared
        all.set(conversation, shared)
        shared.users++
        inUse.add(folder)
        tidyLater()
        return {
          folder,
          leave() {
            if (--shared.users) return
            inUse.delete(folder)
            if (shared.isForgotten) void remove(folder)
          },
        }
      } catch {
        return null
      }
    },
    forget(conversation: string) {
      const shared = all.get(conversation)
      if (!shared) return
      all.delete(conversation)
      shared.isForgotten = true
      if (!shared.users) void remove(shared.folder)
    },
  }
}

const remove = (folder: string) =>
  rm(folder, { recursive: true, force: true })
    .catch(() => unlock(folder).then(() => rm(folder, { recursive: true, force: true })))
    .catch(() => {})

/** Some programs leave folders from which nobody may remove anything. */
async function unlock(folder: string) {
  await chmod(folder, 0o700)
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) await unlock(join(folder, entry.name))
  }
}
