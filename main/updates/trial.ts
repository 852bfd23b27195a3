/**
 * A new version has to show a page before the old one is thrown away. Until then the old program lies beside it, and a
 * small process waits (`relaunch` in `desktop/shell.ts`, or `main/start/main.ts`): if no page comes, it puts the old one back and starts it.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Shell, ShellWindow } from '#desktop/shell.ts'
import { readOwnFile, removeFile, writePrivateFile } from '#main/files/files.ts'
import { wayBackFrom } from './wayBack.ts'

export interface TrialNeeds {
  shell: Pick<Shell, 'windows'>
  userData: string
}

export type Trial = ReturnType<typeof createTrial>

/** Ends when the page has drawn the frame of a main window. It does so behind other windows too, where nothing is painted. */
const drawn = `() => new Promise((done) => {
  const look = () => {
    if (!document.querySelector('[data-shell]')) return
    changes.disconnect()
    done()
  }
  const changes = new MutationObserver(look)
  changes.observe(document, { childList: true, subtree: true })
  look()
})`

export function createTrial({ shell, userData }: TrialNeeds) {
  /** The version that was put in place last, until it has shown a page. */
  const tried = join(userData, 'update', 'tried')
  /** One that didn't. It isn't offered any more, except to those who ask. */
  const unfit = join(userData, 'update', 'unfit')
  const readVersion = (path: string) => readOwnFile(path)?.trim() || null

  /** Any window will do: the first may be closed before it has shown anything. */
  function whenShown(act: () => void) {
    let isOver = false
    const shown = () => {
      if (isOver) return
      isOver = true
      off()
      act()
    }
    const off = shell.windows.onOpened(({ page }: ShellWindow) => {
      // A page that ends meanwhile fails the call. Loaded anew, it has another chance.
      page.onLoaded(() => void (isOver || page.call(drawn).then(shown, () => {})))
    })
  }

  return {
    unfitVersion: () => readVersion(unfit),
    willTry: (version: string) => writePrivateFile(tried, `${version}\n`),
    wontTry: () => removeFile(tried),
    /** At the start of whichever version runs now. Answers the one that has failed, if this is the old one again. */
    begin(program: string): string | null {
      const { old } = wayBackFrom(program)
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
      whenShown(() => {
        removeFile(tried)
        removeFile(unfit)
        // Last, because the small process goes by this one.
        removeFile(old)
      })
      return null
    },
  }
}
