import { copyFile, mkdir, mkdtemp, readdir, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gitParts } from '#core/git/options.ts'

const hour = 3_600_000

/**
 * Makes folders that stand in for the one in which a repository keeps its settings. `place` must be out of reach for
 * commands of the agent: whoever writes there decides what git runs.
 */
export function createOwnSettings(place: string) {
  let cleared = false

  /** Removes what Engines that were killed have left there. */
  async function clear() {
    for (const name of await readdir(place)) {
      const { mtimeMs } = await stat(join(place, name))
      if (Date.now() - mtimeMs > hour) await rm(join(place, name), { recursive: true, force: true })
    }
  }

  /** Lets `work` have such a folder, with these settings and everything else of `repository`. */
  return async function withSettings<T>(repository: string, settings: string, work: (folder: string) => Promise<T>) {
    await mkdir(place, { recursive: true, mode: 0o700 })
    // Others come and go meanwhile; whatever stays is found the next time.
    if (!cleared) void clear().catch(() => {})
    cleared = true
    const folder = await mkdtemp(join(place, 'git-'))
    try {
      await writeFile(join(folder, 'config'), settings)
      const linked = gitParts.folders.map((name) => symlink(join(repository, name), join(folder, name), 'junction'))
      await Promise.all([...linked, ...gitParts.files.map((name) => take(join(repository, name), join(folder, name)))])
      return await work(folder)
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }
}

/** Not everybody may link to a file on Windows. Elsewhere nothing of the repository is opened here. */
const take = (from: string, to: string) =>
  process.platform === 'win32'
    ? copyFile(from, to).catch((error: NodeJS.ErrnoException) => {
        if (error.code !== 'ENOENT') throw error
      })
    : symlink(from, to)
