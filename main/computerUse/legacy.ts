/** Clears away what an older helper for Computer Use has left, which was a program of its own. */
import { existsSync, lstatSync, realpathSync, rmdirSync, rmSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path'
import { z } from '#core/schema.ts'
import { readOwnFile } from '#main/files/files.ts'
import type { Processes } from '#main/run/processes.ts'
import type { Environment } from '#main/run/run.ts'

export interface LegacyNeeds {
  environment: Environment
  home: string
  userData: string
  resources: string | null
  processes: Pick<Processes, 'readProcessCommandLine' | 'stopProcess'>
  logError(context: string, error: unknown): void
}

const bundleName = 'Ridavuz Computer Use.app'
const identifier = 'app.ridavuz.computer-use'
/**
 * A field of the wrong type reads as if it were absent, so one odd value doesn't make the whole
 * record unreadable.
 */
const words = z.string().optional().catch(undefined)

const State = z.object({
  managed: z.object({ identifier: words, protocol: z.unknown(), helperBundle: words, container: words }).optional(),
  ...{ path: words, pluginRoot: words, appPath: words, executable: words, socket: words },
  pid: z.int().min(2).optional().catch(undefined),
})

/**
 * Resolving throws for a path that doesn't exist. Such a path stays as it was given, so it can
 * still be compared.
 */
const real = (path: string) => {
  try {
    return realpathSync.native(path)
  } catch {
    return path
  }
}

/**
 * Strictly inside: for the folder /a/b, /a/b/c passes, while /a/b itself gives an empty way and
 * /a/bc gives ../bc. A relative path is refused, because relative() would resolve it against the
 * working directory. On Windows, a path on another drive yields an absolute way.
 */
const isInside = (path: string, folder: string) => {
  const way = relative(folder, path)
  return isAbsolute(path) && way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/**
 * Goes by the record in app.json. A managed record must match in full, or nothing is touched; any
 * other that has a path is left alone too. Without a record the bundle in the default folder is
 * still removed, but in a folder named by RIDAVUZ_HOME only after a managed match. What throws on
 * the way is logged and ends the cleanup there.
 */
export async function cleanLegacyComputerUse(needs: LegacyNeeds): Promise<void> {
  const { environment, home, userData, resources, processes, logError } = needs
  const named = environment.RIDAVUZ_HOME?.trim()
  const folder = join(named || join(home, '.ridavuz'), 'computer-use')
  const stateFolder = environment.RIDAVUZ_CU_STATE_DIR?.trim() || join(home, '.ridavuz-cu')
  const stateFile = join(stateFolder, 'app.json')
  const bundle = join(real(folder), bundleName)
  let wasManaged = false
  try {
    const text = readOwnFile(stateFile)
    const state = text === null ? null : State.parse(JSON.parse(text))
    if (state?.managed) {
      const { managed, path } = state
      const isOurs =
        managed.identifier === identifier &&
        managed.protocol === 1 &&
        path === bundle &&
        managed.helperBundle === bundle &&
        resources !== null &&
        managed.container === real(dirname(dirname(resources)))
      // With resources at /x/Y.app/Contents/Resources, the container has to be /x/Y.app.
      if (!isOurs) return
      rmSync(stateFile, { force: true })
      wasManaged = true
    } else if (state?.path) return
    else if (state && !named) {
      const places = [state.pluginRoot, state.appPath, state.executable]
      if (places.some((path) => path && isInside(path, folder))) {
        // Stopping comes before the record goes: if it throws, the record stays and still names
        // the pid.
        if (state.pid !== undefined) await stop(state.pid)
        rmSync(stateFile, { force: true })
        const { socket } = state
        // Only the folder of the socket is resolved. A link in the socket's own place isn't
        // followed, and lstat then sees that it is no socket.
        const at = socket && join(real(dirname(socket)), basename(socket))
        const isTheirs = at && [folder, stateFolder].some((one) => isInside(at, real(one)))
        if (isTheirs && lstatSync(at, { throwIfNoEntry: false })?.isSocket()) rmSync(at, { force: true })
      }
    }
    if (named && !wasManaged) return
    rmSync(bundle, { recursive: true, force: true })
    if (existsSync(folder)) removeIfEmpty(folder)
    rmSync(join(userData, 'computer-use', 'owner.bin'), { force: true })
    rmSync(join(userData, 'computer-use', 'staged'), { recursive: true, force: true })
  } catch (error) {
    logError('legacy Computer Use state cleanup', error)
  }

  /** Its number may be any other program's by now. */
  async function stop(pid: number) {
    const found = await processes.readProcessCommandLine(pid, '')
    if (found === null || found === 'unknown') return
    // A script shows up in the arguments and not in exe, as in node /a/b/x.mjs for the folder
    // /a/b, so both are looked at.
    if ([found.exe, ...found.argv].some((path) => path && isInside(path, folder))) await processes.stopProcess(pid)
  }
}

function removeIfEmpty(folder: string) {
  try {
    rmdirSync(folder)
  } catch {
    // Somebody keeps something there.
  }
}
