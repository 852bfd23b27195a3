/**
 * A repository of our own beside a folder. It knows what the person's does, but has its own index and keeps its objects
 * elsewhere: theirs isn't written to, its lock isn't taken, and no program that it names runs. It also serves folders that
 * belong to no repository.
 */
import { createHash } from 'node:crypto'
import { mkdir, rm, stat, writeFile } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import {
  gitEnvironment,
  gitListSettings,
  gitOptions,
  gitSettings,
  gitWithoutFetching,
  gitWithoutSettings,
} from '#core/git/options.ts'
import { copyOrdinary, readOrdinaryText } from '#engine/run/ordinary.ts'
import type { Run } from '#engine/run/run.ts'
import { isInside } from '#engine/run/sandbox.ts'
import { gitFoldersOf, repositoryOf } from '#engine/workspace/repository.ts'

export interface OwnGit {
  folder: string
  /** The way to the folder from the top of its repository. */
  prefix: string
  index: string
  /** Whether a file lies in a place that no command can see. */
  isClosed(name: string): boolean
  /** Null where git fails. `isWhole` is false for an output that reached its limit. */
  ask(args: readonly string[], limits?: Limits): Promise<{ output: Buffer; isWhole: boolean } | null>
}

interface Limits {
  index?: string
  outputLimit?: number
  timeLimit?: number
}

export interface OwnGitNeeds {
  run: Run
  /** A folder of this Engine alone, out of reach for commands. */
  place: string
  /** What git must not read into memory. */
  largestFile: number
}

export async function openOwnGit({ run, place, largestFile }: OwnGitNeeds, folder: string): Promise<OwnGit | null> {
  const program = await run.find('git')
  if (!program) return null
  const file = program
  const top = await repositoryOf(folder)
  const home = join(place, createHash('sha256').update(folder).digest('hex').slice(0, 24))
  const index = join(home, 'index')
  const inPlace = { GIT_DIR: home, GIT_WORK_TREE: top ?? folder }

  const ask: OwnGit['ask'] = async (
    args,
    { index: other = index, outputLimit = 8 * 1024 * 1024, timeLimit = 60_000 } = {},
  ) => {
    const own = { ...gitWithoutFetching, ...gitWithoutSettings, ...inPlace, GIT_INDEX_FILE: other }
    const { how, exitCode, output } = await run.program({
      ...{ file, folder, timeLimit, outputLimit, environment: { ...gitEnvironment, ...own } },
      args: [...gitOptions, '-c', 'core.quotePath=false', '--literal-pathspecs', ...args],
    })
    const isWhole = how === 'exit' && exitCode === 0
    return isWhole || how === 'limit' ? { output, isWhole } : null
  }

  await rm(home, { recursive: true, force: true })
  for (const name of ['objects/info', 'refs', 'info']) await mkdir(join(home, name), { recursive: true, mode: 0o700 })
  const write = (name: string, text: string) => writeFile(join(home, name), text)
  const listed = await run.program({
    file,
    args: [...gitOptions, ...gitListSettings],
    folder,
    environment: gitEnvironment,
  })
  const settings = gitSettings(listed.output.toString()).replace(/\[extensions\]\nrefstorage.*\n/, '')
  // Nothing here has to outlive the Engine.
  const quick = 'fsync = none\nloosecompression = 0\n'
  const ours = `[core]\nbare = false\nautocrlf = false\nbigfilethreshold = ${largestFile}\n${quick}`
  await write('config', settings + ours)
  await write('HEAD', 'ref: refs/heads/main\n')
  // Files are kept just as they lie there, whatever their repository would make of them.
  await write('info/attributes', '* -text -filter -ident -working-tree-encoding\n')
  const closed = run.hiddenFrom(folder).filter((one) => isInside(one, folder) && one !== folder)
  const ignored = closed.map(
    (one) =>
      `/${relative(top ?? folder, one)
        .split(sep)
        .join('/')
        .replace(/[[*?\\ ]/g, '\\$&')}`,
  )
  if (top) {
    const { own, shared } = await gitFoldersOf(folder)
    await write('objects/info/alternates', `${join(shared, 'objects')}\n`)
    // By it git knows the files that nobody has changed, and needn't read them.
    await copyOrdinary(join(own, 'index'), index).catch(() => {})
    ignored.unshift(await readOrdinaryText(join(shared, 'info/exclude')).catch(() => ''))
  }
  await write('info/exclude', `${ignored.join('\n')}\n`)
  // Where there is no file yet git writes none, and a missing index must never pass for an empty one.
  if (!(await stat(index).catch(() => null))) await ask(['read-tree', '--empty'])
  const prefix = top ? relative(top, folder) : ''
  const isClosed = (name: string) => closed.some((one) => isInside(join(folder, name), one))
  return { folder, prefix, index, isClosed, ask }
}

/** In a list of git's. What ends with "/" is another repository. */
export const namesIn = (output: Buffer) => [
  ...new Set(
    output
      .toString()
      .split('\0')
      .filter((name) => name && !name.endsWith('/')),
  ),
]
