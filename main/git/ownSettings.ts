import { mkdir, mkdtemp, readdir, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gitParts } from '#core/git/options.ts'

const hour = 3_600_000

/**
 * Makes folders that stand in for the one in which a repository keeps its settings. `place` must be out of reach for
 * commands of the agent: whoever writes there decides what git runs.
 */
export function createOwnSettings(place: string) {
  let cleared = false

  /** Removes what hosts that were killed have left there. */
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
      // What is written here must reach the repository, so all of it is linked, never copied.
      const parts = [...gitParts.folders, 'worktrees', ...gitParts.files]
      await Promise.all(parts.map((name) => symlink(join(repository, name), join(folder, name), 'junction')))
      return await work(folder)
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }
}
