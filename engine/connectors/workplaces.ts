/**
 * The folders in which agents work or have worked, in whichever Engine: what lies there they can have written. Each is a
 * small file of its own, so that all Engines see the same.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { writeWhole } from '#engine/store/whole.ts'

export type Workplaces = ReturnType<typeof createWorkplaces>

/** `own` is where this Engine works. All folders are real paths. */
export function createWorkplaces({ place, own }: { place: string; own: string }) {
  const fileOf = (folder: string) => join(place, createHash('sha256').update(folder).digest('hex'))
  const isKnown = (folder: string) => existsSync(fileOf(folder))
  return {
    has: (folder: string) => folder === own || isKnown(folder),
    add(folder: string) {
      if (!isKnown(folder)) writeWhole(fileOf(folder), `${folder}\n`)
    },
  }
}
