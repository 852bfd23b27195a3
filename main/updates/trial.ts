/**
 * A new version has to show a window before the old one is thrown away. Until then the old program lies beside it, and a
 * small process waits (`relaunch` in `desktop/shell.ts`): if no window comes, it puts the old one back and starts it.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Shell } from '#desktop/shell.ts'
import { readOwnFile, removeFile, writePrivateFile } from '#main/files/files.ts'
import { oldProgram } from './client.ts'

export interface TrialNeeds {
  shell: Pick<Shell, 'windows'>
  userData: string
}

export type Trial = ReturnType<typeof createTrial>

export function createTrial({ shell, userData }: TrialNeeds) {
  /** The version that was put in place last, until it has shown a window. */
  const tried = join(userData, 'update', 'tried')
  /** One that didn't. It isn't offered any more, except to those who ask. */
  const unfit = join(userData, 'update', 'unfit')
  const readVersion = (path: string) => readOwnFile(path)?.trim() || null

  return {
    unfitVersion: () => readVersion(unfit),
    willTry: (version: string) => writePrivateFile(tried, `${version}\n`),
    wontTry: () => removeFile(tried),
    /** At the start of whichever version runs now. Answers the one that has failed, if this is the old one again. */
    begin(program: string): string | null {
      const old = oldProgram(program)
      if (!existsSync(old)) {
        const failed = readVersion(tried)
        try {
          if (failed !== null) writePrivateFile(unfit, `${failed}\n`)
        } catch {
          // It is offered again.
        }
        removeFile(tried)
        return failed
      }
      const off = shell.windows.onOpened((window) => {
        off()
        window.onPainted(() => {
          removeFile(tried)
          removeFile(unfit)
          // Last, because the small process goes by this one.
          removeFile(old)
        })
      })
      return null
    },
  }
}
