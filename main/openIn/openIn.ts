/** Opens the folder of a window, or a worktree of it, in another program of the person's. */
import { existsSync } from 'node:fs'
import { isAbsolute, relative, sep } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { OpenInOutcome, OpenInTarget } from '#core/records/application.ts'
import type { WorktreeInventory } from '#core/records/worktrees.ts'
import type { Shell } from '#desktop/shell.ts'
import { isExecutableFile } from '#main/engine/executable.ts'
import { startDetached } from '#main/run/detached.ts'
import { type Environment, runToEnd } from '#main/run/run.ts'
import { personEnvironment, searchPath } from '#main/run/tool.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { FolderHistory } from '#main/windows/folders.ts'
import { type Computer, type OpenInLauncher, openInArguments, resolveOpenInLauncher } from './launcher.ts'
import { labelOf, openInTargets } from './targets.ts'

export interface OpenInNeeds {
  shell: Pick<Shell, 'outside'>
  clock: Clock
  environment: Environment
  /** The person's home folder. */
  home: string
  system: NodeJS.Platform
  history: Pick<FolderHistory, 'canonicalFolder'>
  /**
   * Null is treated like an inventory without worktrees.
   */
  readWorktreeInventory(window: WindowContext, repository: null): Promise<WorktreeInventory | null>
  /** The Vuzez's own conversation works there, and opens in a window on any folder. */
  scratchFolder(): string | null
  /** Whatever stands for the real computer. */
  computer?: Partial<Computer>
  start?: typeof startDetached
}

export type OpenIn = ReturnType<typeof createOpenIn>

export function createOpenIn(needs: OpenInNeeds) {
  const { shell, clock, home, system, start = startDetached } = needs
  const { canonicalFolder } = needs.history
  // Used both to find programs and to start them, so what is removed here never reaches them.
  const environment = personEnvironment(needs.environment)
  // Later spreads win, so a caller can replace a single answer, such as isProgram, and keep the
  // real ones for the rest. The search path is worked out once, when this is created.
  const computer: Computer = {
    ...{ system, home, path: searchPath(environment, system), localPrograms: environment.LOCALAPPDATA || null },
    ...{ exists: existsSync, isProgram: isExecutableFile },
    ...needs.computer,
  }

  // Looks for every program anew at each call, so one that has since been put into a searched
  // folder shows up.
  const listOpenInTargets = (): OpenInTarget[] =>
    openInTargets.map((program) => ({
      ...{ id: program.id, label: labelOf(program, system), kind: program.kind },
      available: resolveOpenInLauncher(program, computer) !== null,
    }))

  /** The real path of a folder that a page may name: its window's, a worktree, the one for work in none, or inside these. */
  async function resolveOpenInFolder(window: WindowContext, named: string | null): Promise<string | null> {
    // Both sides are compared by real path; otherwise a link inside an allowed folder could lead
    // out of it.
    const own = window.folder && canonicalFolder(window.folder)
    if (!own || named === null) return own || null
    const folder = isAbsolute(named) && !named.includes('\0') ? canonicalFolder(named) : null
    const scratch = needs.scratchFolder()
    // Also returns the null of a folder that was turned down. The inventory is read only when
    // neither of these two holds the folder.
    if (folder === null || [own, scratch].some((one) => one && folderContains(one, folder))) return folder
    const inventory = await needs.readWorktreeInventory(window, null)
    // A worktree whose folder can't be resolved drops out, as flatMap adds nothing for an empty
    // list.
    const worktrees = inventory?.worktrees.flatMap(({ path }) => canonicalFolder(path) ?? []) ?? []
    return worktrees.some((worktree) => folderContains(worktree, folder)) ? folder : null
  }

  async function openFolderIn(window: WindowContext, id: string, named: string | null): Promise<OpenInOutcome> {
    const program = openInTargets.find((one) => one.id === id)
    if (!program) return { ok: false, reason: 'unknown_target' }
    const folder = await resolveOpenInFolder(window, named)
    // Many programs get the folder as a bare word and would take a leading '-' for an option.
    if (folder === null || folder.startsWith('-')) return { ok: false, reason: 'refused' }
    // Looked up again here, since a program may have gone after the list was made.
    const launcher = resolveOpenInLauncher(program, computer)
    if (!launcher) return { ok: false, reason: 'unavailable' }
    return (await launch(program.id, launcher, folder)) ? { ok: true } : { ok: false, reason: 'failed' }
  }

  // Success is told differently by each kind: openPath by null, the open command by exit code 0,
  // and start by its own answer.
  async function launch(id: OpenInTarget['id'], launcher: OpenInLauncher, folder: string): Promise<boolean> {
    const options = { folder, environment }
    switch (launcher.kind) {
      case 'file_manager':
        return (await shell.outside.openPath(folder)) === null
      case 'mac_app': {
        const words = ['-a', launcher.appPath, folder]
        // The open command ends once it has handed the folder over, so waiting for it, at most ten
        // seconds, doesn't wait for the application.
        return (await runToEnd('/usr/bin/open', words, { ...options, limitMs: 10_000, clock })).code === 0
      }
      case 'bin':
        // The folder goes along in the options too, which is all that a terminal without known
        // words has to go by.
        return start(launcher.binPath, openInArguments(id, launcher.binPath, folder, system), options)
    }
  }

  return {
    resolveOpenInFolder,
    handlers: {
      'vl:open-in-list': listOpenInTargets,
      'vl:open-in-open': openFolderIn,
    } satisfies Partial<Handlers<WindowContext>>,
  }
}

/**
 * Compares path text only, so both should be real paths already. From /a/b, /a/b/c gives 'c' and
 * is inside, as is /a/b itself; /a/bc gives '../bc' and is not. A child named '..c' is inside,
 * hence the test with the separator. On Windows the way to another drive is absolute.
 */
function folderContains(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
