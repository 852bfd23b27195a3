/** The copy of a repository that a conversation worked in, once the conversation is gone. */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { WorktreeEntry } from '#core/records/worktrees.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { listWorktrees, removeWorktree, type WorktreeHost } from '#renderer/foundation/workspace/worktrees.ts'

export type WorktreeCleanupResult =
  | { ok: true }
  /** `ignored` are files that git ignores, and that nobody has let go. */
  | { ok: false; dirty: boolean; ignored: readonly string[]; message: string | null }

const bare = (path: string) => path.replace(/[\\/]+$/, '')

/** `archivedNow` knows better than the rows; `ignored` are on their way out. */
export function hasOtherActiveThreadInWorktree(
  rows: Iterable<{ id: string; archived?: boolean; workspace?: string | null }>,
  threadId: string,
  folder: string | null | undefined,
  archivedNow: ReadonlyMap<string, boolean> = new Map(),
  ignored: { has(id: string): boolean } = new Set(),
): boolean {
  if (!folder) return false
  return [...rows].some(({ id, archived, workspace }) => {
    const isActive = id !== threadId && !ignored.has(id) && !(archivedNow.get(id) ?? archived)
    return isActive && !!workspace && bare(workspace) === bare(folder)
  })
}

const isRemovable = ({ main, managed, locked }: WorktreeEntry) => managed && !main && !locked

/** After a delete there is no conversation to ask for: `threadId` is null. */
export async function findLinkedWorktreeForThread(
  api: EngineHost,
  threadId: string | null,
  folder: string | null | undefined,
): Promise<WorktreeEntry | null> {
  if (!folder) return null
  const told = await listWorktrees(api, threadId)
  const all = told.ok ? told.value.worktrees : []
  return all.find((one) => isRemovable(one) && !one.prunable && bare(one.path) === bare(folder)) ?? null
}

export async function cleanupLinkedWorktree(
  api: WorktreeHost,
  worktree: WorktreeEntry,
  threadId: string | null,
  given: readonly string[] = [],
): Promise<WorktreeCleanupResult> {
  if (!isRemovable(worktree)) return { ok: false, dirty: false, ignored: [], message: null }
  const removal = await removeWorktree(api, worktree.path, threadId, given)
  if (removal.ok) return { ok: true }
  const { code, files, message } = removal
  const ignored = code === 'worktree_ignored' ? files : []
  return { ok: false, dirty: code === 'worktree_dirty', ignored, message: message || null }
}

/** Takes the window to the repository, if it was in the copy that is gone now. */
export async function leaveWorktree(api: HostApi, gone: string): Promise<void> {
  const workspace = (await api.state().catch(() => null))?.workspace
  const repository = worktreeRepoRoot(gone)
  if (workspace && repository && samePath(workspace, gone)) await api.openFolder(repository).catch(() => false)
}
