import { mkdtempSync } from 'node:fs'
import { rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { foldersLeft, ownFolder } from './temporary.ts'

export type SharedTmp = ReturnType<typeof createSharedTmp>

/**
 * The `/tmp` that the commands of a conversation share, as long as the Engine runs. `command` runs a line in a folder and
 * can change nothing around it: links in there may lead anywhere, and whoever put them there may still be at work.
 */
export function createSharedTmp(command: (line: string, given: { folder: string }) => Promise<unknown>) {
  const folders = new Map<string, string>()
  let hasTidied = false

  async function remove(folder: string) {
    await command('chmod -R u+rwX .; rm -rf "$PWD"', { folder })
    await rmdir(folder).catch(() => {})
  }

  function tidy() {
    if (hasTidied) return
    hasTidied = true
    for (const left of foldersLeft('tmp')) void remove(left)
  }

  return {
    /** Undefined where none can be made: then each command begins with an empty one. */
    of(conversation: string): string | undefined {
      try {
        const known = folders.get(conversation) ?? mkdtempSync(join(ownFolder('tmp'), '-'))
        folders.set(conversation, known)
        tidy()
        return known
      } catch {
        return undefined
      }
    },
    forget(conversation: string) {
      const folder = folders.get(conversation)
      folders.delete(conversation)
      if (folder) void remove(folder)
    },
  }
}
