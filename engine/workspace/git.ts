/** What git says of a folder. Looking never changes anything, and never runs what the folder names. */
import { relative, sep } from 'node:path'
import { createAskGit, type GitNeeds } from './askGit.ts'
import { createFreshly } from './freshly.ts'
import { createGitActs } from './gitActs.ts'
import { createGitDiff, type FileDiff, type GitDiff } from './gitDiff.ts'
import { type GitCommit, graphFormat, readGraph } from './gitGraph.ts'
import { createGitRefs } from './gitRefs.ts'
import { type GitStatus, readStatus } from './gitStatus.ts'
import { repositoryOf } from './repository.ts'

export type GitAnswer<T> =
  | ({ kind: 'known' } & T)
  /** The folder belongs to no repository. */
  | { kind: 'none' }
  /** It does, but git is missing, refuses or fails. */
  | { kind: 'unavailable'; reason: string }

export type Git = ReturnType<typeof createGit>

export function createGit(needs: GitNeeds) {
  const freshly = createFreshly()
  const git = createAskGit(needs)
  const { read, ask } = git
  const diffs = createGitDiff(git)
  const refs = createGitRefs(read)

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
        const list = (untracked: string) => {
          const shape = ['--porcelain=v2', '--branch', '--ahead-behind', '-z', untracked]
          return ask(folder, (more) => ['status', ...shape, ...more, '--', '.'], 8 * 1024 * 1024)
        }
        let said = await list('--untracked-files=all')
        // Somebody unpacked a whole disk here: then new folders stand for what is in them.
        if (said.truncated) said = await list('--untracked-files=normal')
        if (!said.ok) return said.problem
        const status = readStatus(said.output.toString(), prefixOf(folder, top))
        const { branch } = status
        if (branch === null || (await git.heedsSettings(folder))) return status
        // Git wasn't told what a branch follows.
        return { ...status, upstream: await refs.distance(folder, branch) }
      }),
    )

  /** Tracked files against the last commit, or against where they left `base`. */
  const diff = (folder: string, limit: number, base: string | null) =>
    freshly(`diff ${limit} ${base} ${folder}`, () => answer<GitDiff>(folder, () => diffs.all(folder, limit, base)))

  /** The same of one file. `path` leads there from the folder. */
  const fileDiff = (folder: string, path: string, base: string | null, ignoresSpace: boolean) =>
    answer<FileDiff>(folder, () => diffs.one(folder, path, base, ignoresSpace))

  /** The last commits of this branch and of those that it follows, newest first. */
  const graph = (folder: string, limit: number) =>
    answer<{ commits: GitCommit[] }>(folder, async () => {
      const ends = ['--no-show-signature', '--decorate=short', `--max-count=${limit}`]
      const said = await ask(folder, () => ['log', '-z', graphFormat, ...ends, 'HEAD', '--'], 8 * 1024 * 1024)
      if (said.ok) return { commits: readGraph(said.output.toString()) }
      return /bad revision 'HEAD'|does not have any commits/.test(said.problem) ? { commits: [] } : said.problem
    })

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

  return { status, diff, fileDiff, graph, files, worktrees, refs, acts: createGitActs(git), ...git }
}

const prefixOf = (folder: string, top: string) => {
  const way = relative(top, folder).split(sep).join('/')
  return way && `${way}/`
}
