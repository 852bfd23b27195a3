/** What plugins keep. Each has a file, and whoever writes names the revision that they have read. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '#core/records/open.ts'
import type { Alone } from '#engine/store/lock.ts'
import { writeWhole } from '#engine/store/whole.ts'
import { digest, settingsFileOf } from './kept.ts'
import type { Plugin } from './plugins.ts'

type Value = Record<string, unknown>
type Owner = Pick<Plugin, 'id' | 'kept'>

export const largestSettings = 256 * 1024

export function createOwnSettings({ folder, alone }: { folder: string; alone: Alone }) {
  const pathOf = (owner: Owner) => join(folder, settingsFileOf(owner))

  // A plugin that has kept nothing yet reads as {} with the digest of that text, so even a first
  // write has a revision to name.
  function read(owner: Owner): { value: Value; revision: string } {
    let text = '{}'
    try {
      text = readFileSync(pathOf(owner), 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
    const value: unknown = JSON.parse(text)
    // The revision comes from the text, not the value: other spacing gives another one, and a file
    // that holds 5 shows as {} yet keeps its own revision.
    return { value: isRecord(value) ? value : {}, revision: digest(text) }
  }

  return {
    read,
    write: (owner: Owner, text: string, expected: string | null) =>
      alone(async () => {
        // Read again inside the lock, so that no other holder of it writes between the comparison
        // and the write. A null expected overwrites whatever is there.
        const { revision } = read(owner)
        if (expected !== null && expected !== revision) return { written: false, conflict: true, revision }
        writeWhole(pathOf(owner), text)
        return { written: true, conflict: false, revision: digest(text) }
      }),
  }
}
