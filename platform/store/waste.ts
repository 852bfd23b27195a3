/** Takes files of cloud computers out of the way at once, and deletes them when there is time: there can be very many. */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, renameSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'

export type Waste = ReturnType<typeof createWaste>

export interface WasteNeeds {
  /** Without one there is nothing to delete. */
  folder: string | null
  log(line: string): void
}

const whole = { recursive: true, force: true }

/** Some programs leave folders behind that not even their owner may change. */
const unlock = (path: string) =>
  new Promise<void>((done) => {
    const own = spawn('chmod', ['-R', 'u+rwX', '--', path], { stdio: 'ignore' })
    own.once('error', () => done()).once('exit', () => done())
  })

export function createWaste({ folder, log }: WasteNeeds) {
  const place = folder && join(folder, 'waste')

  const remove = (path: string) =>
    void rm(path, whole)
      .catch(() => unlock(path).then(() => rm(path, whole)))
      .catch((error) => log(`${path} could not be deleted: ${error}`))

  // The platform may have ended before all of it was gone.
  if (place && existsSync(place)) for (const name of readdirSync(place)) remove(join(place, name))

  return {
    discard(path: string) {
      if (!place || !existsSync(path)) return
      const aside = join(place, randomUUID())
      try {
        mkdirSync(place, { recursive: true, mode: 0o700 })
        renameSync(path, aside)
        remove(aside)
      } catch {
        // The disk may be full, or the folder locked.
        remove(path)
      }
    },
  }
}
