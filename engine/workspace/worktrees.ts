/** Folders beside the first one of a repository, each with a branch of its own: listing, making and removing them. */
import { lstat, mkdir, realpath } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { isOwnBranch, managedPlace, managedPlaceIgnored, worktreeFolderName } from '#core/git/worktrees.ts'
import type { WorktreeEntry } from '#core/records/worktrees.ts'
import { createFreshly } from './freshly.ts'
import type { Git } from './git.ts'
import { gitPlaces } from './repository.ts'
import type { Trust } from './trust.ts'

export interface Layout {
  /** The first folder of the repository. */
  main: string
  worktrees: WorktreeEntry[]
}

export interface Made {
  path: string
  branch: string
  base: string
  head: string
  repository: string
}

/** Why there is none, in words for the person. */
export interface Refused {
  why: 'invalid_branch' | 'branch_checked_out' | 'unknown_base' | 'folder_taken' | 'worktree_failed'
  message: string
}

const refused = (why: Refused['why'], message: string): Refused => ({ why, message })

/** Large repositories take their time. */
export const longMs = 10 * 60_000

export type Worktrees = ReturnType<typeof createWorktrees>

export function createWorktrees({ git, trust }: { git: Git; trust: Trust }) {
  const freshly = createFreshly()

  /** Null where the folder belongs to no repository with files. */
  async function layoutOf(folder: string): Promise<Layout | null> {
    const said = await git.read(folder, ['worktree', 'list', '--porcelain'])
    const found = said.ok ? await gitPlaces.worktreesOf(folder, said.output.toString()) : []
    const main = found[0] && (await realpath(found[0].path).catch(() => found[0]!.path))
    if (!main) return null
    const look = async (one: WorktreeEntry) => ({ ...one, prunable: one.prunable || (await kindOf(one.path)) === null })
    return { main, worktrees: await Promise.all(found.map(look)) }
  }

  const lineOf = async (folder: string, args: readonly string[]) => {
    const said = await git.read(folder, args)
    return said.ok ? said.output.toString().trim() : ''
  }

  /** The commit that a name stands for; empty when for none. */
  const commitOf = (folder: string, name: string) =>
    lineOf(folder, ['rev-parse', '--verify', '--quiet', '--end-of-options', `${name}^{commit}`])

  async function isValidBranch(folder: string, name: string) {
    if (!name || name.length > 255 || name.startsWith('-') || /[\s\0]/.test(name)) return false
    return (await git.read(folder, ['check-ref-format', '--branch', name])).ok
  }

  async function isOwn(folder: string, name: string) {
    const ref = await lineOf(folder, ['rev-parse', '--symbolic-full-name', name])
    const followed = (what: string) =>
      lineOf(folder, ['config', '--get', `branch.${ref.replace(/^refs\/heads\//, '')}.${what}`])
    return isOwnBranch(ref, { remote: await followed('remote'), merge: await followed('merge') })
  }

  /** `folder` is the checkout that somebody works in; without a base, the new branch begins where that stands. */
  async function make(
    folder: string,
    { main, worktrees }: Layout,
    branch: string,
    base?: string,
    name = worktreeFolderName(branch),
  ): Promise<Made | Refused> {
    if (!name || !(await isValidBranch(main, branch))) {
      return refused('invalid_branch', `${branch} can’t be the name of a branch.`)
    }
    const holder = worktrees.find((one) => one.branch === branch && !one.prunable)
    if (holder) return refused('branch_checked_out', `The branch ${branch} is checked out already, in ${holder.path}.`)
    const isThere = !!(await commitOf(main, `refs/heads/${branch}`))
    const from = isThere ? `refs/heads/${branch}` : (base ?? 'HEAD')
    const head = from.startsWith('-') ? '' : await commitOf(folder, from)
    if (!head) {
      const message = base ? `There is no ${base} to begin with.` : 'Nothing was committed here yet.'
      return refused('unknown_base', message)
    }
    const path = join(main, managedPlace, name)
    if (!(await makePlace(main))) {
      return refused('folder_taken', `${join(main, managedPlace)} leads elsewhere, or is no folder.`)
    }
    if (await kindOf(path)) return refused('folder_taken', `${path} is there already.`)

    const isTrusted = (await trust.isTrusted(folder)) && (await isOwn(folder, from))
    // Git still knows folders that somebody has removed.
    if (worktrees.some(({ prunable }) => prunable)) await git.read(main, ['worktree', 'prune'])
    // It follows no branch: a push must never lead to the one that it began with. No file is written yet.
    const branchOf = isThere ? [path, branch] : ['--no-track', '-b', branch, path, head]
    const added = await git.read(main, ['worktree', 'add', '--no-checkout', ...branchOf])
    if (!added.ok) return refused('worktree_failed', added.problem)
    await gitPlaces.hide(await gitPlaces.gitFoldersOf(main), managedPlaceIgnored)
    // Also when it isn't: there may have been another of that name.
    await trust.set(path, isTrusted)
    // In a trusted folder large files are fetched with it; in another one nothing runs that it names.
    const filled = await git.act(path, ['reset', '--hard', '--quiet'], { sends: isTrusted })
    if (!filled.ok) {
      await git.read(main, ['worktree', 'remove', '--force', path], longMs)
      await trust.set(path, false)
      return refused('worktree_failed', filled.problem)
    }
    const begun = base ?? ((await lineOf(folder, ['symbolic-ref', '--quiet', '--short', 'HEAD'])) || 'HEAD')
    return { path, branch, base: begun, head, repository: main }
  }

  /**
   * Makes one of ours anew that somebody has removed, on the branch that it had; without that, on a new one. Null when it
   * is there again, and where there never was one.
   */
  const restore = (path: string, branch?: string): Promise<Made | Refused | null> =>
    freshly(path, async () => {
      const [main, name] = [resolve(path, '../../..'), basename(path)]
      if (join(main, managedPlace, name) !== path || (await kindOf(path))) return null
      const layout = await layoutOf(main)
      if (layout?.main !== main) return null
      const branches = (await lineOf(main, ['for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads'])).split('\n')
      const own = branch ?? branches.find((one) => worktreeFolderName(one) === name) ?? name
      return make(main, layout, own, undefined, name)
    })

  /** Keeps what agents leave at a place of a folder out of what git says of it, and so out of what people commit. */
  async function hide(folder: string, place: string) {
    const layout = await layoutOf(folder)
    if (!layout) return
    const found = { ...(await gitPlaces.gitFoldersOf(layout.main)), files: layout.main }
    if ((await gitPlaces.obstacleIn(found)) === null) await gitPlaces.hide(found, `**/${place}/`)
  }

  return { layoutOf, make, restore, hide }
}

async function kindOf(path: string): Promise<'folder' | 'other' | null> {
  const found = await lstat(path).catch(() => null)
  return found && (found.isDirectory() ? 'folder' : 'other')
}

/** A repository may bring the place along as a link: then worktrees would be written wherever that leads. */
async function makePlace(main: string): Promise<boolean> {
  let at = main
  for (const name of managedPlace.split('/')) {
    at = join(at, name)
    await mkdir(at).catch(() => {})
    if ((await kindOf(at)) !== 'folder') return false
  }
  return true
}
