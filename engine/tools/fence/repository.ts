import { createHash } from 'node:crypto'
import { lstat, readlink } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { gitEnvironment, gitOptions, gitWithoutFetching } from '#core/git/options.ts'
import { readOrdinary } from '#engine/run/ordinary.ts'
import type { Run } from '#engine/run/run.ts'
import type { Git } from '#engine/workspace/git.ts'
import { repositoryOf } from '#engine/workspace/repository.ts'

const largest = 1024 * 1024

/** What a folder's repository has of the files that are off limits. */
export async function lookAtRepository({ git, run }: { git: Git; run: Run }, folder: string) {
  const top = await repositoryOf(folder)
  const [known, committed] = top ? await Promise.all([git.files(top), lastCommit(run, top)]) : []
  const nameOf = (path: string) =>
    relative(top ?? folder, path)
      .split(sep)
      .join('/')
  return {
    /**
     * Then anybody can read it out of git, and there is no point in hiding it. Git's own word for it isn't enough: it can
     * be told to overlook changes, and to keep a file in another form than the one that lies here.
     */
    async isAsCommitted(path: string): Promise<boolean> {
      const id = committed?.get(nameOf(path))
      return id !== undefined && id === (await idOf(path, id.length).catch(() => null))
    },
    /**
     * One file of each closed folder. Were none of its files to be seen, git would take them for deleted, and a command
     * that commits everything would delete them for everybody.
     */
    oneIn: (folders: readonly string[]) =>
      folders.flatMap((folder) => {
        const file = known?.find((path) => path.startsWith(`${nameOf(folder)}/`))
        return file ? [join(top!, file)] : []
      }),
  }
}

/** The id of each file in it, by path. */
async function lastCommit(run: Run, top: string): Promise<Map<string, string>> {
  const file = await run.find('git')
  if (!file) return new Map()
  const { output } = await run.program({
    file,
    args: [...gitOptions, 'ls-tree', '-r', '-z', '--full-tree', 'HEAD'],
    folder: top,
    environment: { ...gitEnvironment, ...gitWithoutFetching },
    timeLimit: 30_000,
    outputLimit: 32 * 1024 * 1024,
  })
  // "100644 blob ID", a tab and the path. What follows the last zero was cut.
  const lines = output.toString().split('\0').slice(0, -1)
  return new Map(
    lines.map((line) => {
      const tab = line.indexOf('\t')
      return [line.slice(tab + 1), line.slice(line.lastIndexOf(' ', tab) + 1, tab)]
    }),
  )
}

/** By which git would know what lies there, just as it is. */
async function idOf(path: string, length: number): Promise<string | null> {
  const stats = await lstat(path)
  if (stats.size > largest || !(stats.isFile() || stats.isSymbolicLink())) return null
  const content = stats.isFile() ? await readOrdinary(path, largest) : Buffer.from(await readlink(path))
  const hash = createHash(length === 64 ? 'sha256' : 'sha1')
  return hash.update(`blob ${content.length}\0`).update(content).digest('hex')
}
