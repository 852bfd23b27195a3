/** Which folder a window opens on, and how a person chooses another. */
import { mkdirSync } from 'node:fs'
import { basename, dirname, isAbsolute, join } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import type { Shell } from '#desktop/shell.ts'
import type { Environment } from '#main/run/run.ts'
import type { WindowContext } from './context.ts'

/** The folders that the person has opened or named; each operation reads or writes what is on the disk. */
export interface FolderHistory {
  /** The real path of a folder; null for anything that is none. */
  canonicalFolder(path: string): string | null
  recentFolders(): string[]
  recordRecentFolder(folder: string): void
  /** However long ago. */
  wasOpened(folder: string): boolean
  /** Chosen for something else than to work in them. Git may look at what lies in them. */
  pickedFolders(): string[]
  recordPickedFolder(folder: string): void
  /** Whether the person last chose to work in no folder of their own. */
  scratchPreferred(): boolean
  setScratchPreferred(preferred: boolean): void
}

export interface FoldersNeeds {
  shell: Pick<Shell, 'dialogs'>
  environment: Environment
  /** The person's home folder. */
  home: string
  history: FolderHistory
  /** Recorded work is played back: no folder of this computer belongs to it. */
  replay: boolean
  switchWindowFolder(window: WindowContext, folder: string | null): void
  /** Where branches of the window's repository are checked out. */
  worktreesOf(window: WindowContext): Promise<string[]>
}

const mostOffered = 10

/** Where the application keeps what belongs to the person and to no folder. */
export function ridavuzHome(environment: Environment, home: string): string {
  const named = environment.RIDAVUZ_HOME?.trim().replace(/^~(?=$|[/\\])/, () => home)
  return named && isAbsolute(named) ? named : join(home, '.ridavuz')
}

/** Worktrees that the Engine makes lie here. */
export const isManagedWorktree = (root: string, path: string) =>
  path === join(root, '.ridavuz', 'worktrees', basename(path))

export function createFolders(needs: FoldersNeeds) {
  const { shell, environment, home, history, replay, switchWindowFolder } = needs
  const { canonicalFolder } = history
  const withoutHome = environment.RIDAVUZ_NO_HOME_FOLDER === '1'
  let scratch: string | null | undefined

  function makeScratch() {
    if (replay || (withoutHome && !environment.RIDAVUZ_HOME?.trim())) return null
    const folder = join(ridavuzHome(environment, home), 'scratch', 'default')
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
    } catch {
      return null
    }
    return canonicalFolder(folder)
  }

  /** The folder for work that belongs to none. */
  function scratchFolder() {
    if (scratch === undefined) scratch = makeScratch()
    return scratch
  }

  const canonicalHomeDir = () => (replay ? null : canonicalFolder(home))

  function defaultWindowFolder() {
    if (!withoutHome && history.scratchPreferred() && scratchFolder() !== null) return scratchFolder()
    for (const folder of history.recentFolders()) {
      const real = canonicalFolder(folder)
      if (real !== null) return real
    }
    return withoutHome ? null : scratchFolder()
  }

  function recentFoldersFor({ folder }: Pick<WindowContext, 'folder'>) {
    const all = [...(folder === null ? [] : [folder]), ...history.recentFolders()]
    return [...new Set(all)].filter((one) => one !== scratchFolder()).slice(0, mostOffered)
  }

  /** Remembers where the person wants to work, and goes there. */
  function enter(window: WindowContext, folder: string, isScratch = false) {
    if (!isScratch) history.recordRecentFolder(folder)
    history.setScratchPreferred(isScratch)
    if (folder !== window.folder) switchWindowFolder(window, folder)
  }

  /** A page can open only what the person has opened or named before, however long ago. */
  function openFolderInWindow(window: WindowContext, path: string) {
    const isKnown = [scratchFolder(), window.folder, ...history.pickedFolders()].includes(path)
    const folder = isKnown || history.wasOpened(path) ? canonicalFolder(path) : null
    if (folder === null) return false
    enter(window, folder, folder === scratchFolder())
    return true
  }

  /** That of a worktree which the Engine has made, also when nothing is left of the worktree. */
  function repositoryOf(worktree: string) {
    const root = dirname(dirname(dirname(worktree)))
    return isManagedWorktree(root, worktree) ? canonicalFolder(root) : null
  }

  /** Other branches of the same work: they come and go, and aren't offered again. */
  async function openWorktreeInWindow(window: WindowContext, path: string) {
    const before = window.folder
    const worktrees = before === null ? [] : [repositoryOf(before), ...(await needs.worktreesOf(window))]
    const folder = worktrees.includes(path) ? canonicalFolder(path) : null
    if (folder === null || window.window.closed || window.folder !== before) return false
    if (folder !== before) switchWindowFolder(window, folder)
    return true
  }

  async function ask(window: WindowContext, create: boolean) {
    if (window.window.closed) return null
    const chosen = await shell.dialogs.chooseFolder(window.window, { create })
    return chosen === null || window.window.closed ? null : canonicalFolder(chosen)
  }

  /** Lets the person name a folder, and stays where the window is. */
  async function pickFolder(window: WindowContext) {
    const folder = await ask(window, false)
    if (folder !== null) history.recordPickedFolder(folder)
    return folder
  }

  async function chooseFolderForWindow(window: WindowContext) {
    const folder = await ask(window, true)
    if (folder !== null) enter(window, folder)
    return folder
  }

  const handlers = {
    'vl:choose-folder': chooseFolderForWindow,
    'vl:pick-folder': pickFolder,
    'vl:recent-folders': recentFoldersFor,
    'vl:open-folder': (window, path) => openFolderInWindow(window, path) || openWorktreeInWindow(window, path),
  } satisfies Partial<Handlers<WindowContext>>

  return {
    scratchFolder,
    canonicalHomeDir,
    defaultWindowFolder,
    repositoryOf,
    recentFoldersFor,
    openFolderInWindow,
    pickFolder,
    chooseFolderForWindow,
    handlers,
  }
}
