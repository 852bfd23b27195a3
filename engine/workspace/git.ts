/** What git says of a folder. Looking never changes anything, and never runs what the folder names. */
import { stat } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import {
  gitDiffOptions,
  gitEnvironment,
  gitFind,
  gitHeedsUs,
  gitListSettings,
  gitOptions,
  gitReadOptions,
  gitSettings,
  gitWithoutFetching,
  gitWithoutSettings,
} from '#core/git/options.ts'
import type { Run } from '#engine/run/run.ts'
import { createFreshly } from './freshly.ts'
import { createOwnSettings } from './ownSettings.ts'

export interface GitStatus {
  /** None while no branch is checked out. */
  branch: string | null
  staged: number
  unstaged: number
  untracked: number
  files: ChangedFile[]
}

export interface ChangedFile {
  /** From the folder, with "/". */
  path: string
  status: 'untracked' | 'conflicted' | 'added' | 'deleted' | 'modified' | 'renamed' | 'copied'
}

export interface GitDiff {
  files: { path: string; added: number | null; deleted: number | null }[]
  diff: string
  truncated: boolean
}

export type GitAnswer<T> =
  | ({ kind: 'known' } & T)
  /** The folder belongs to no repository. */
  | { kind: 'none' }
  /** It does, but git is missing, refuses or fails. */
  | { kind: 'unavailable'; reason: string }

export type Git = ReturnType<typeof createGit>

const timeLimit = 30_000

export interface GitNeeds {
  run: Run
  isTrusted(folder: string): Promise<boolean>
  /** A folder for settings of our own, which no command and no tool of the agent reaches. */
  settings: string
}

export function createGit({ run, isTrusted, settings }: GitNeeds) {
  const freshly = createFreshly()
  const withSettings = createOwnSettings(settings)
  let heedsUs = false

  interface Asked {
    ok: boolean
    output: Buffer
    truncated: boolean
    problem: string
  }

  async function start(
    folder: string,
    args: readonly string[],
    { environment = {}, sandboxed = false, outputLimit = 1024 * 1024 } = {},
  ): Promise<Asked> {
    const file = await run.find('git')
    if (!file) return failed('Git is not installed.')
    const ended = await run.program({
      file,
      args: [...gitOptions, ...args],
      folder,
      environment: { ...gitEnvironment, ...environment },
      timeLimit,
      outputLimit,
      sandboxed,
    })
    const { how, exitCode, output, errors, truncated } = ended
    const problem = how === 'time' ? 'Git took too long.' : errors.trim()
    return { ok: how === 'limit' || exitCode === 0, output, truncated, problem }
  }

  const failed = (problem: string): Asked => ({ ok: false, output: Buffer.alloc(0), truncated: false, problem })

  /** Asks for what git only reads out, by the folder's own settings. */
  const read = (folder: string, args: readonly string[]) => start(folder, args, { environment: gitWithoutFetching })

  /** Asks git about the folder and its files. `more` are options that `status` and `diff` take without trust. */
  async function ask(folder: string, args: (more: readonly string[]) => readonly string[], outputLimit?: number) {
    // A trusted folder's filters run, but like any command of the folder: where they can do no harm.
    if (await isTrusted(folder)) return start(folder, args([]), { sandboxed: true, outputLimit })
    return askWithoutTrust(folder, args(gitReadOptions), outputLimit)
  }

  async function askWithoutTrust(folder: string, args: readonly string[], outputLimit?: number): Promise<Asked> {
    heedsUs ||= gitHeedsUs((await read(folder, ['version'])).output.toString())
    const [found, listed] = await Promise.all([read(folder, gitFind), read(folder, gitListSettings)])
    const [own, shared, files, ...more] = found.output.toString().split('\n').slice(0, -1)
    if (!own || !shared) return failed(found.problem)
    if (more.length) return failed('The name of this folder has more than one line.')
    if (!heedsUs) return failed('This git is too old to look into a folder that is not trusted.')
    return withSettings(shared, gitSettings(listed.output.toString()), (common) => {
      const place = { GIT_DIR: own, GIT_COMMON_DIR: common, ...(files ? { GIT_WORK_TREE: files } : {}) }
      const environment = { ...gitWithoutFetching, ...gitWithoutSettings, ...place }
      return start(folder, args, { environment, outputLimit })
    }).catch((error: Error) => failed(error.message))
  }

  async function answer<T extends object>(
    folder: string,
    work: (top: string) => Promise<T | string>,
  ): Promise<GitAnswer<T>> {
    const top = await repositoryOf(folder)
    if (!top) return { kind: 'none' }
    const result = await work(top)
    if (typeof result !== 'string') return { kind: 'known', ...result }
    return /not a git repository/.test(result) ? { kind: 'none' } : { kind: 'unavailable', reason: result }
  }

  const status = (folder: string) =>
    freshly(`status ${folder}`, () =>
      answer<GitStatus>(folder, async (top) => {
        const list = (untracked: string) =>
          ask(
            folder,
            (more) => ['status', '--porcelain=v2', '--branch', '-z', untracked, ...more, '--', '.'],
            8 * 1024 * 1024,
          )
        let said = await list('--untracked-files=all')
        // Somebody unpacked a whole disk here: then new folders stand for what is in them.
        if (said.truncated) said = await list('--untracked-files=normal')
        return said.ok ? readStatus(said.output.toString(), prefixOf(folder, top)) : said.problem
      }),
    )

  /** Tracked files against the last commit, or against where they left `base`. */
  const diff = (folder: string, limit: number, base: string | null) =>
    freshly(`diff ${limit} ${base} ${folder}`, () =>
      answer<GitDiff>(folder, async () => {
        const from = base === null ? 'HEAD' : await leaving(folder, base)
        if (typeof from !== 'string') return from.problem
        const said = await compare(folder, from, limit)
        if (said.ok) return readDiff(said.output, limit, said.truncated)
        if (base !== null || !/ambiguous argument 'HEAD'|bad revision 'HEAD'/.test(said.problem)) return said.problem
        // Nothing was ever committed: all that is staged is new.
        const empty = await ask(folder, () => ['hash-object', '-t', 'tree', '/dev/null'])
        const first = await compare(folder, empty.output.toString().trim(), limit)
        return first.ok ? readDiff(first.output, limit, first.truncated) : first.problem
      }),
    )

  const compare = (folder: string, from: string, limit: number) => {
    const format = ['-c', 'core.quotePath=false', '-c', 'diff.noprefix=false', '-c', 'diff.mnemonicPrefix=false']
    const shape = ['--unified=3', '--find-renames', '--relative', '--numstat', '--patch', '-z']
    return ask(
      folder,
      (more) => [...format, 'diff', ...gitDiffOptions, ...shape, ...more, from, '--'],
      // The list of files comes first and doesn't count.
      limit + 4 * 1024 * 1024,
    )
  }

  /** The last commit that this branch and another have in common. */
  async function leaving(folder: string, base: string): Promise<string | { problem: string }> {
    const other = await ask(folder, () => ['rev-parse', '--verify', '--quiet', '--end-of-options', `${base}^{commit}`])
    if (!other.ok) return { problem: other.problem || `There is no branch ${base}.` }
    const common = await ask(folder, () => ['merge-base', 'HEAD', other.output.toString().trim()])
    if (common.ok) return common.output.toString().trim()
    return { problem: common.problem || `${base} has nothing in common with this branch.` }
  }

  /** Every file that git knows or would take, without those it is told to ignore. Null where git can't say. */
  const files = (folder: string) =>
    freshly(`files ${folder}`, async (): Promise<string[] | null> => {
      if (!(await repositoryOf(folder))) return null
      const list = ['ls-files', '-z', '--cached', '--others', '--exclude-standard']
      const said = await ask(folder, () => list, 16 * 1024 * 1024)
      if (!said.ok) return null
      // What ends with "/" is another repository.
      return [...new Set(said.output.toString().split('\0'))].filter((path) => path && !path.endsWith('/'))
    })

  /** The folders in which branches of the same repository are checked out. */
  async function worktrees(folder: string): Promise<string[]> {
    const said = await read(folder, ['worktree', 'list', '--porcelain'])
    return said.output
      .toString()
      .split('\n')
      .flatMap((line) => (line.startsWith('worktree ') ? [line.slice('worktree '.length)] : []))
  }

  return { status, diff, files, worktrees }
}

/** The top of the repository that a folder belongs to. Found without git, to tell "none" from "git is missing". */
export async function repositoryOf(folder: string): Promise<string | null> {
  for (let at = folder; ; at = dirname(at)) {
    // A file leads elsewhere: there the folder is a worktree or a module.
    const git = join(at, '.git')
    const found = await stat(git).catch(() => null)
    if (found?.isFile() || (found && (await stat(join(git, 'HEAD')).catch(() => null)))) return at
    if (dirname(at) === at) return null
  }
}

const prefixOf = (folder: string, top: string) => {
  const way = relative(top, folder).split(sep).join('/')
  return way && `${way}/`
}

function readStatus(text: string, prefix: string): GitStatus {
  const status: GitStatus = { branch: null, staged: 0, unstaged: 0, untracked: 0, files: [] }
  const add = (path: string, word: ChangedFile['status']) => {
    if (path.startsWith(prefix)) status.files.push({ path: path.slice(prefix.length), status: word })
  }
  const lines = text.split('\0')
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!
    const [kind, state = '', ...rest] = line.split(' ')
    if (line.startsWith('# branch.head ')) {
      const name = line.slice('# branch.head '.length)
      status.branch = name === '(detached)' ? null : name
    } else if (kind === '?') {
      status.untracked++
      add(line.slice(2), 'untracked')
    } else if (kind === 'u') {
      status.unstaged++
      add(rest.slice(8).join(' '), 'conflicted')
    } else if (kind === '1' || kind === '2') {
      const [index, worktree] = state as unknown as [string, string]
      if (index !== '.') status.staged++
      if (worktree !== '.') status.unstaged++
      add(rest.slice(kind === '1' ? 6 : 7).join(' '), wordFor(index, worktree))
      // The name before a renaming follows as a line of its own.
      if (kind === '2') at++
    }
  }
  return status
}

function wordFor(index: string, worktree: string): ChangedFile['status'] {
  if (worktree === 'D' || index === 'D') return 'deleted'
  if (index === 'A' || worktree === 'A') return 'added'
  if (index === 'R' || worktree === 'R') return 'renamed'
  return index === 'C' || worktree === 'C' ? 'copied' : 'modified'
}

/** First a line for each file, then, after an empty one, the changes themselves. */
function readDiff(output: Buffer, limit: number, cut: boolean): GitDiff {
  const files: GitDiff['files'] = []
  let at = 0
  const next = () => {
    const end = output.indexOf(0, at)
    const text = output.toString('utf8', at, end < 0 ? output.length : end)
    at = end < 0 ? output.length : end + 1
    return text
  }
  while (at < output.length) {
    const line = next()
    if (!line) break
    const [added, deleted, name] = line.split('\t') as [string, string, string]
    // A renamed file has both its names on lines of their own.
    if (!name) next()
    const path = name || next()
    files.push({ path, added: countOf(added), deleted: countOf(deleted) })
  }
  const patch = output.subarray(at)
  const whole = patch.length <= limit && !cut
  const kept = patch.subarray(0, limit)
  return { files, truncated: !whole, diff: kept.toString('utf8', 0, whole ? kept.length : kept.lastIndexOf(10) + 1) }
}

/** Binary files have no lines to count. */
const countOf = (text: string) => (/^\d+$/.test(text) ? Number(text) : null)
