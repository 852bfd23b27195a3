/** Which repository a window may use, and what git says of it. */
import { statSync } from 'node:fs'
import { dirname, isAbsolute } from 'node:path'
import type { WorktreeEntry } from '#core/records/worktrees.ts'
import type { FolderHistory } from '#main/windows/folders.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { AskGit } from './askGit.ts'
import { normalizeFsPath } from './paths.ts'
import { gitPlaces } from './places.ts'

export interface RepositoryLayout {
  /** The folder of the first worktree. */
  main: string
  /** Git's own folder, which all worktrees share. */
  common: string
  /**
   * In git's order, which begins with the main worktree. Others rely on that place, for instance
   * to find the branch to measure against.
   */
  worktrees: WorktreeEntry[]
}

export interface RepositoriesNeeds {
  askGit: AskGit
  history: Pick<FolderHistory, 'canonicalFolder' | 'pickedFolders'>
  /** The window's folder and those that it offers. */
  recentFoldersFor(window: Pick<WindowContext, 'folder'>): string[]
}

export type Repositories = ReturnType<typeof createRepositories>

/**
 * Follows links, so a link to a folder counts as one. What doesn't exist gives false instead of an
 * error.
 */
export const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true

/**
 * Node's file functions throw on a path with a NUL, so such a path has to be sorted out before
 * they see it.
 */
const isWhole = (path: string) => isAbsolute(path) && !path.includes('\0')

export function createRepositories({ askGit, history, recentFoldersFor }: RepositoriesNeeds) {
  const { plain } = askGit
  const { canonicalFolder } = history

  // Null means that git failed, as it does outside a repository.
  async function listWorktrees(folder: string): Promise<WorktreeEntry[] | null> {
    const listed = await plain(folder, ['worktree', 'list', '--porcelain'])
    if (!listed.ok) return null
    const worktrees = await gitPlaces.worktreesOf(folder, listed.stdout)
    return worktrees.map((one) => ({ ...one, path: normalizeFsPath(one.path) }))
  }

  // Works from any folder of a repository, as git lists all its worktrees from each of them. Null
  // comes back when the folder is unusable, git fails or the first worktree has no absolute path.
  async function readRepository(folder: string): Promise<RepositoryLayout | null> {
    if (!isWhole(folder) || !isFolder(folder)) return null
    const worktrees = await listWorktrees(folder)
    const main = worktrees?.[0]?.path
    if (!worktrees || !main || !isAbsolute(main)) return null
    // Without the path format git may answer with a relative ".git", which would say nothing
    // outside of `main`.
    const found = await plain(main, ['rev-parse', '--path-format=absolute', '--git-common-dir'])
    const common = found.stdout.trim()
    return found.ok && isAbsolute(common) ? { main, common: normalizeFsPath(common), worktrees } : null
  }

  /** The real path of a repository that a page may name; null for any other. */
  async function allowedRepository(window: WindowContext, path: string): Promise<string | null> {
    // Compares real paths throughout, so that a link can't pass for another folder. A path without
    // one is refused at once.
    const wanted = isWhole(path) ? canonicalFolder(path) : null
    if (wanted === null) return null
    // Folders that no longer have a real path drop out here instead of matching anything.
    const offered = recentFoldersFor(window).flatMap((folder) => canonicalFolder(folder) ?? [])
    const picked = history.pickedFolders().flatMap((folder) => canonicalFolder(folder) ?? [])
    // What was cloned lies in the folder that the person has picked for it.
    if (offered.includes(wanted) || picked.includes(wanted) || picked.includes(dirname(wanted))) return wanted
    // Comes last because it runs git for each offered folder. It allows the main folder of a
    // repository when the window offers just one of its worktrees.
    for (const folder of offered) {
      const first = (await listWorktrees(folder))?.[0]
      if (first && canonicalFolder(first.path) === wanted) return wanted
    }
    return null
  }

  /** Null stands for the window's own. */
  async function resolveRepository(window: WindowContext, named: string | null): Promise<RepositoryLayout | null> {
    // A named folder must pass `allowedRepository`; the window's own folder needs no such check. A
    // window without a folder leads to null.
    const folder =
      named === null ? window.folder && canonicalFolder(window.folder) : await allowedRepository(window, named)
    return folder ? readRepository(folder) : null
  }

  // Names with other characters, such as a slash, are left out, and so is the empty piece after
  // the last line break.
  async function listRemotes(folder: string): Promise<string[]> {
    const { stdout } = await plain(folder, ['remote'])
    return stdout
      .split('\n')
      .map((line) => line.trim())
      .filter((name) => /^[A-Za-z0-9_.-]+$/.test(name))
  }

  async function isValidBranchName(folder: string, name: string): Promise<boolean> {
    // A leading dash would be read by git as an option. This is settled before git is run at all.
    if (name.length < 1 || name.length > 255 || /^-|[\s\0]/.test(name)) return false
    return (await plain(folder, ['check-ref-format', '--branch', name])).ok
  }

  /** `ref` is a whole one, like "refs/heads/main". */
  const refExists = async (folder: string, ref: string) =>
    (await plain(folder, ['show-ref', '--verify', '--quiet', ref])).ok

  // A commit counts as contained in itself. False can also mean that git doesn't know one of the
  // two, as any failed run gives it.
  const contains = async (folder: string, ref: string, commit: string) =>
    (await plain(folder, ['merge-base', '--is-ancestor', commit, ref])).ok

  return {
    readRepository,
    allowedRepository,
    resolveRepository,
    listRemotes,
    isValidBranchName,
    refExists,
    contains,
  }
}
