/** Hands addresses, files and folders to the programs that the system has for them. */
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, posix, win32 } from 'node:path'
import { pathToFileURL } from 'node:url'
import { type Clock, systemClock } from '#core/clock.ts'
import type { Outside } from '#desktop/shell.ts'
import { namedFolders } from './namedFolders.ts'
import { createProgramStarter, type Environment, type StartProgram } from './programs.ts'

export interface OutsideNeeds {
  system?: string
  environment?: Environment
  clock?: Clock
  start?: StartProgram
  exists?(path: string): Promise<boolean>
}

export function createOutside(needs: OutsideNeeds = {}): Outside {
  const { system = process.platform, environment = process.env, clock = systemClock } = needs
  const { start = createProgramStarter(environment, system, clock), exists = isThere } = needs
  const path = system === 'win32' ? win32 : posix

  /** Tries one way after the other until a program has taken it. */
  async function first(ways: (() => ReturnType<StartProgram>)[]): Promise<boolean> {
    for (const way of ways) if ((await way()) === 'started') return true
    return false
  }

  function open(what: string) {
    if (system === 'darwin') return first([() => start('open', [what])])
    return first([() => start('xdg-open', [what]), () => start('gio', ['open', what])])
  }

  /** The Explorer takes what it is given, but always says that it failed. */
  const explore = async (given: string) => (await start('explorer.exe', [given], { verbatim: true })) !== 'missing'

  return {
    async downloads() {
      const home = environment.HOME ?? homedir()
      const { XDG_DOWNLOAD_DIR: named } = system === 'linux' ? await namedFolders(home) : {}
      return named ?? join(home, 'Downloads')
    },

    async openUrl(url) {
      // A program reads what begins with a dash as an option; no address does.
      if (!URL.canParse(url)) return false
      const { href } = new URL(url)
      // The Explorer loses addresses with a question mark.
      if (system === 'win32') return first([() => start('rundll32.exe', ['url.dll,FileProtocolHandler', href])])
      return open(href)
    },

    async openPath(given) {
      if (!path.isAbsolute(given)) return `"${given}" is no full path.`
      if (!(await exists(given))) return `"${given}" is not there.`
      const opened = system === 'win32' ? await explore(quoted(given)) : await open(path.normalize(given))
      return opened ? null : `No program opened "${given}".`
    },

    async showFile(given) {
      if (!path.isAbsolute(given) || !(await exists(given))) return false
      if (system === 'win32') return explore(`/select,${quoted(given)}`)
      if (system === 'darwin') return first([() => start('open', ['-R', given])])
      const url = pathToFileURL(given).href
      return first([
        () =>
          start('gdbus', [
            'call',
            '--session',
            '--timeout=2',
            '--dest=org.freedesktop.FileManager1',
            '--object-path=/org/freedesktop/FileManager1',
            '--method=org.freedesktop.FileManager1.ShowItems',
            `['${url.replaceAll("'", '%27')}']`,
            '',
          ]),
        // A file manager that can't select shows at least where it lies.
        async () => ((await open(path.dirname(given))) ? 'started' : 'failed'),
      ])
    },
  }
}

/** No path on Windows holds a quote. */
const quoted = (path: string) => `"${win32.normalize(path).replaceAll('"', '')}"`

const isThere = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  )
