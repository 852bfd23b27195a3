/** How one worktree stands: what has changed there, and how far its branch is from where it will go. */
import { basename, dirname, isAbsolute, join } from 'node:path'
import { managedPlace } from '#core/git/worktrees.ts'
import type { WorktreeEntry, WorktreePreview } from '#core/records/worktrees.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { AskGit } from './askGit.ts'
import { entryAt, normalizeFsPath, pathsEqual } from './paths.ts'
import { isFolder, type Repositories, type RepositoriesNeeds, type RepositoryLayout } from './repository.ts'

/**
 * Extends the needs of the repositories because the history and the offered folders are asked here
 * as well, to judge a path before git is.
 */
export interface PreviewNeeds extends RepositoriesNeeds {
  askGit: AskGit
  repositories: Repositories
}

/** A path where this application would have made a worktree. */
interface Managed {
  /**
   * The last part of the path, which is not empty and neither "." nor "..".
   */
  name: string
  /** The folder of the repository as it was named, and its real path. */
  named: string
  root: string
  /**
   * Built anew below `root`, so it differs from the path that was asked for when the repository
   * was named through a link.
   */
  path: string
}

export function createPreview({ askGit, repositories, history, recentFoldersFor }: PreviewNeeds) {
  const { canonicalFolder } = history

  // Goes by the text of the path, so it also works for a worktree that is gone. Three steps up
  // lead to the repository, and putting the path together again from there proves that what lies
  // between is `managedPlace`. When the repository has no canonical folder, its name as given
  // serves as root.
  function readManaged(path: string): Managed | null {
    const name = basename(path)
    const named = dirname(dirname(dirname(path)))
    const fits = isAbsolute(path) && name && !/^\.\.?$/.test(name) && pathsEqual(path, join(named, managedPlace, name))
    if (!fits) return null
    const root = normalizeFsPath(canonicalFolder(named) ?? named)
    return { name, named, root, path: join(root, managedPlace, name) }
  }

  /** Also that of another folder that the window offers, for a worktree which lies where ours do. */
  async function repositoryFor(window: WindowContext, path: string, managed: Managed | null) {
    // Null asks for the repository of the window's own folder.
    const own = await repositories.resolveRepository(window, null)
    if (!managed || (own && pathsEqual(own.main, managed.root))) return own
    const { named, root, path: real } = managed
    // Either side may be named through a link, so each offered folder is compared as given and by
    // its real path, with the worktree as well as with its repository.
    const isOffered = recentFoldersFor(window).some((folder) => {
      const known = [folder, canonicalFolder(folder) ?? folder]
      return known.some((one) => [path, real, named, root].some((other) => pathsEqual(one, other)))
    })
    // `root` comes from a path that was handed in, so it is read only after a match with an
    // offered folder. Otherwise the window's own repository stays the one to search, as its
    // worktrees may lie anywhere.
    return isOffered ? repositories.readRepository(root) : own
  }

  // Finds the worktree in git's own list first, and asks for its state only when it is listed and
  // its folder is there. A path that isn't in the list is told as missing only if it would be a
  // managed one of the repository that was found.
  async function previewWorktree(window: WindowContext, named: string): Promise<WorktreePreview> {
    const path = normalizeFsPath(named)
    const managed = readManaged(path)
    const repository = await repositoryFor(window, path, managed)
    // Git may list the real path or the one that was named, so either counts.
    const places = managed ? [managed.path, path] : [path]
    const entry = repository?.worktrees.find((one) => places.some((place) => pathsEqual(one.path, place)))
    if (!repository || !entry) {
      const isOurs = managed && repository && pathsEqual(repository.main, managed.root)
      return isOurs ? missingManagedWorktree(managed) : { kind: 'unavailable' }
    }
    // Here git still has an entry, unlike the answer of `missingManagedWorktree`, which says
    // `registered: false`.
    if (entry.prunable || !isFolder(entry.path)) return { kind: 'missing', path: entry.path }
    // Neither question needs the other's answer, so they run side by side. A failed status makes
    // the preview unavailable, while a failed count of commits just gives zeros.
    const [status, distance] = await Promise.all([
      askGit.inCheckout(
        entry.path,
        ({ git, statusOptions }) =>
          git(['status', '--porcelain=v1', '-z', '--untracked-files=all', '--renames', ...statusOptions]),
        { reads: true },
      ),
      readAheadBehind(entry, repository),
    ])
    if (!status.ok) return { kind: 'unavailable' }
    const { branch, head, managed: isManaged } = entry
    return {
      kind: 'ready',
      ...{ path: entry.path, branch, head, detached: entry.detached === true, managed: isManaged },
      ...countStatus(status.stdout),
      ...distance,
    }
  }

  // Measures against the upstream if the branch has one, else against the branch of the first
  // worktree. The first worktree itself, and a branch equal to that one, have nothing to be
  // measured against without an upstream. A base of null tells this apart from a distance that is
  // truly zero.
  async function readAheadBehind({ path, branch, main }: WorktreeEntry, { worktrees }: RepositoryLayout) {
    const far = (ahead: number, behind: number, baseBranch: string | null) => ({ ahead, behind, baseBranch })
    if (branch === null) return far(0, 0, null)
    const upstream = await askGit.plain(path, ['rev-parse', '--abbrev-ref', '--symbolic-full-name', '@{upstream}'])
    const home = worktrees[0]?.branch ?? null
    const tracked = upstream.ok && upstream.stdout.trim()
    const base = tracked || (!main && home !== branch ? home : null)
    if (!base) return far(0, 0, null)
    // With three dots, git counts the commits that are on one side only: left those of the base,
    // right those of HEAD. An output of "2 5" therefore means 5 ahead and 2 behind, which is why
    // the second number is handed over first.
    const range = `${tracked ? '@{upstream}' : `refs/heads/${base}`}...HEAD`
    const counted = /^(\d+)\s+(\d+)\s*$/.exec(
      (await askGit.plain(path, ['rev-list', '--left-right', '--count', range, '--'])).stdout,
    )
    return counted ? far(Number(counted[2]), Number(counted[1]), base) : far(0, 0, base)
  }

  return { previewWorktree }
}

/** Git doesn't know it. Nothing is missing where somebody has led the way elsewhere, or put something in its place. */
async function missingManagedWorktree({ root, path }: Managed): Promise<WorktreePreview> {
  // Goes from the outermost folder inwards. The first that doesn't exist proves the worktree
  // missing; a link or a file on the way ends the search, since nothing below it can be judged. If
  // all three are folders, something lies at the path that git doesn't list, and the answer is
  // unavailable too.
  for (const folder of [join(root, '.ridavuz'), join(root, managedPlace), path]) {
    const found = await entryAt(folder)
    if (found === null) return { kind: 'missing', path, registered: false }
    if (found === 'other') break
  }
  return { kind: 'unavailable' }
}

/** Reads what `git status --porcelain=v1 -z` writes. */
export function countStatus(text: string) {
  // The counts overlap: "MM a", "?? b" give one staged, one unstaged and one untracked, but two
  // dirty files.
  const counts = { staged: 0, unstaged: 0, untracked: 0 }
  let dirtyFiles = 0
  const records = text.split('\0')
  for (let at = 0; at < records.length; at++) {
    const record = records[at]!
    // Two letters, a space and a name of one character make the shortest record. This also skips
    // the empty piece after the last NUL.
    if (record.length < 4) continue
    // Takes the first two characters: the state in the index, then that in the folder.
    const [index, file] = record as unknown as [string, string]
    if (index === '!') continue
    dirtyFiles++
    if (index === '?') counts.untracked++
    else {
      if (index !== ' ') counts.staged++
      if (file !== ' ') counts.unstaged++
    }
    // The name before a renaming follows as a record of its own.
    if (index === 'R' || index === 'C') at++
  }
  return { counts, dirtyFiles }
}
