/** Removing a worktree, once nothing would be lost with it. The branch stays. */
import { lstat, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { readOrdinary, readOrdinaryText } from '#engine/run/ordinary.ts'
import type { Git } from './git.ts'
import { findOwnIgnored, listIgnored, readIgnored } from './ignored.ts'
import { ruleFile, ruleHeading } from './ruleFile.ts'
import type { Trust } from './trust.ts'
import { longMs } from './worktrees.ts'

/** What would be lost, by files or in words. Null when nothing. */
export type Loss = { why: 'dirty' | 'ignored'; files: string[]; message: string } | null

/** Of more than so many, folders are named in place of what is in them. */
const mostIgnored = 200
/** Longer ones count as different without a look. */
const longestSame = 10 * 1024 * 1024

export function createWorktreeRemoval({ git, trust }: { git: Git; trust: Trust }) {
  const linesOf = async (folder: string, args: readonly string[]) =>
    (await git.read(folder, args)).output.toString().split('\n').filter(Boolean)

  /** Fails where git does: what it can't list is no less lost. */
  async function listed(folder: string, args: readonly string[]): Promise<Buffer> {
    const said = await git.ask(folder, () => args, 64 * 1024 * 1024)
    if (!said.ok) throw new Error(said.problem)
    return said.output
  }

  /** The folders of other repositories that are parts of this one, as far as somebody has filled them. */
  async function modulesOf(folder: string): Promise<string[]> {
    const modules = (await listed(folder, ['ls-files', '--stage', '-z']))
      .toString()
      .split('\0')
      .flatMap((line) => (line.startsWith('160000 ') ? [line.slice(line.indexOf('\t') + 1)] : []))
    const filled = await Promise.all(modules.map((path) => stat(join(folder, path, '.git')).catch(() => null)))
    return modules.filter((_, at) => filled[at])
  }

  /** Files that are in no commit, with those of modules; and modules whose commits are nowhere else. */
  async function unsaved(folder: string): Promise<{ files: string[]; hasModules: boolean }> {
    const status = await git.status(folder)
    if (status.kind !== 'known') throw new Error(status.kind === 'none' ? 'No repository' : status.reason)
    const files = status.files.map(({ path }) => path)
    const modules = await modulesOf(folder)
    for (const path of modules) {
      const inner = join(folder, path)
      files.push(...(await unsaved(inner)).files.map((file) => `${path}/${file}`))
      const own = await linesOf(inner, ['rev-list', '--max-count=1', 'HEAD', '--branches', '--not', '--remotes'])
      if (own.length) files.push(path)
    }
    return { files: [...new Set(files)], hasModules: modules.length > 0 }
  }

  /** Files that git ignores and somebody may have made by hand, unless the first folder of the repository has the same. */
  async function ignored(main: string, folder: string): Promise<string[]> {
    const own = await findOwnIgnored(folder, readIgnored(await listed(folder, listIgnored)), mostIgnored)
    const isCopy = await Promise.all(
      own.files.slice(0, mostIgnored).map((path) => isSame(join(main, path), join(folder, path))),
    )
    const names = [...own.folders, ...own.files.filter((_, at) => !isCopy[at])]
    for (const path of await modulesOf(folder)) {
      names.push(...(await ignored(join(main, path), join(folder, path))).map((name) => `${path}/${name}`))
    }
    return names.slice(0, mostIgnored)
  }

  /** What we have written down there for people goes with the folder. */
  const isOurs = async (folder: string) =>
    (await readOrdinaryText(join(folder, ruleFile)).catch(() => '')).startsWith(ruleHeading) &&
    !(await linesOf(folder, ['ls-files', '--', ruleFile])).length

  /**
   * Answers what would be lost, or git's words when it refuses; null once it is gone. `given` are ignored files that the
   * person has let go.
   */
  async function remove(
    main: string,
    path: string,
    branch: string | null,
    given: readonly string[] = [],
  ): Promise<Loss | string> {
    let isClean = false
    if (await stat(path).catch(() => null)) {
      const { files: all, hasModules } = await unsaved(path)
      const rules = all.includes(ruleFile) && (await isOurs(path)) ? ruleFile : null
      const files = all.filter((file) => file !== rules)
      if (files.length) return { why: 'dirty', files, message: 'There are changes that are in no commit.' }
      const holders = ['for-each-ref', '--count=1', '--contains', 'HEAD', 'refs/heads', 'refs/remotes', 'refs/tags']
      if (!branch && !(await linesOf(path, holders)).length) {
        return { why: 'dirty', files: [], message: 'It has commits that belong to no branch.' }
      }
      const kept = (await ignored(main, path)).filter((name) => !given.includes(name))
      if (kept.length) return { why: 'ignored', files: kept, message: 'There are files that git ignores.' }
      if (rules) await rm(join(path, rules))
      // Git itself would look by the settings of the folder, and never removes one with modules.
      isClean = hasModules || !(await trust.isTrusted(path))
    }
    const said = await git.read(main, ['worktree', 'remove', ...(isClean ? ['--force'] : []), '--', path], longMs)
    if (!said.ok) return said.problem || 'Git could not remove it.'
    // Whatever comes to lie there next has to earn it anew.
    await trust.set(path, false)
    return null
  }

  return { ignored, remove }
}

async function isSame(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([one, other].map((path) => lstat(path).catch(() => null)))
  const isShort = first?.isFile() && second?.isFile() && first.size === second.size && first.size <= longestSame
  if (!isShort) return false
  const [before, after] = await Promise.all(
    [one, other].map((path) => readOrdinary(path, longestSame).catch(() => null)),
  )
  return before !== null && after !== null && before!.equals(after!)
}
