/** Where a window's terminals may begin: in its folder, or in a worktree of it. */
import { accessSync, constants } from 'node:fs'
import { isAbsolute } from 'node:path'
import type { WindowContext } from '#main/windows/context.ts'
import { type FolderHistory, isManagedWorktree } from '#main/windows/folders.ts'

export interface PlacesNeeds {
  history: Pick<FolderHistory, 'canonicalFolder'>
  /** The worktrees of the repository in the window's folder. */
  worktreesOf(window: WindowContext): Promise<string[]>
}

/** Both are real paths. */
export interface TerminalPlace {
  /** The window's folder. */
  root: string
  place: string
}

export type Places = ReturnType<typeof createPlaces>

export function createPlaces({ history, worktreesOf }: PlacesNeeds) {
  function openFolder(path: string): string | null {
    const folder = isAbsolute(path) && !path.includes('\0') ? history.canonicalFolder(path) : null
    try {
      if (folder !== null) accessSync(folder, constants.R_OK | constants.X_OK)
      return folder
    } catch {
      return null
    }
  }

  /** The real paths of a window's worktrees. */
  async function gitWorktreePaths(window: WindowContext): Promise<string[]> {
    const paths = await worktreesOf(window).catch(() => [])
    return paths.flatMap((path) => history.canonicalFolder(path) ?? [])
  }

  const rootOf = ({ folder }: WindowContext) => (folder === null ? null : openFolder(folder))

  /** A place that a page names; none (null) is the folder itself. Null when it isn't one. */
  async function terminalPlace(window: WindowContext, named: string | null): Promise<TerminalPlace | null> {
    const root = rootOf(window)
    if (root === null || named === null) return root === null ? null : { root, place: root }
    const place = openFolder(named)
    if (place === null) return null
    const isKnown = place === root || isManagedWorktree(root, place) || (await gitWorktreePaths(window)).includes(place)
    return isKnown ? { root, place } : null
  }

  return { rootOf, terminalPlace, gitWorktreePaths }
}
