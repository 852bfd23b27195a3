/**
 * What the person wants their Vuzez and its specialists to be like, each a file that they can open themselves. No agent
 * reaches them: see the closed places in `engine/workspace/workspaces.ts`.
 */
import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { longestSoul, type Soul } from '#core/engine/ossels.ts'
import { writeWhole } from '#engine/store/whole.ts'

export type Souls = ReturnType<typeof createSouls>

/** `place` has a folder for each of them. */
export function createSouls(place: string) {
  const folderOf = (id: string) => join(place, id)
  const pathOf = (id: string) => join(folderOf(id), 'SOUL.md')

  return {
    folderOf,
    read(id: string): Soul {
      const path = pathOf(id)
      let bytes: Buffer
      try {
        bytes = readFileSync(path)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
        return { text: '', path, revision: 'new', writable: true }
      }
      const text = bytes.toString('utf8')
      return {
        text: text.slice(0, longestSoul),
        path,
        revision: createHash('sha256').update(bytes).digest('hex'),
        // Written back, it would lose what doesn't show.
        writable: isUtf8(bytes) && text.length <= longestSoul,
      }
    },
    write: (id: string, text: string) => writeWhole(pathOf(id), text),
    remove: (id: string) => rmSync(folderOf(id), { recursive: true, force: true }),
  }
}
