/** Finds the repositories in which the person works: by their conversations, and by other folders that they have named. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { WorktreeEntry } from '#core/records/worktrees.ts'
import type { ThreadSummary } from '#renderer/foundation/state/summaries/summaries.ts'
import { listWorktrees } from '#renderer/foundation/workspace/worktrees.ts'

export interface Search {
  api: HostApi
  threads: readonly ThreadSummary[]
  /** Where conversations without a folder work. */
  scratchFolder: string | null
  /** The window's. */
  folder: string | null
  /** More to look into. */
  folders: readonly string[]
}

export interface FoundRepository {
  /** The conversation in which commands about it can run. */
  threadId: string | null
  worktrees: WorktreeEntry[]
}

export interface Found {
  /** By their first checkouts. */
  repositories: Map<string, FoundRepository>
  /** The first conversation, wherever it works. */
  first: string | null
}

const mostFolders = 12
const foldersAtOnce = 3

/** So many at once; the next ones begin when all of those are done. */
export async function inBatches<Item>(items: readonly Item[], size: number, run: (item: Item) => Promise<void>) {
  for (let at = 0; at < items.length; at += size) await Promise.all(items.slice(at, at + size).map(run))
}

type Working = ThreadSummary & { workspace: string }

const isOwn = ({ archived, parent }: ThreadSummary) => !archived && parent === null

/** Conversations of the person's own that work in a folder. */
export const workingThreads = (threads: readonly ThreadSummary[], scratchFolder: string | null): Working[] =>
  threads.filter(
    (thread): thread is Working => isOwn(thread) && !!thread.workspace && thread.workspace !== scratchFolder,
  )

/** Another text when another set of folders would be looked into. */
export const pullRequestFoldersKey = (
  threads: readonly ThreadSummary[],
  scratchFolder: string | null,
  folders: readonly string[],
): string => {
  const own = workingThreads(threads, scratchFolder).map(({ workspace }) => workspace)
  return [...new Set([...folders.filter((folder) => folder && folder !== scratchFolder), ...own])].sort().join('\n')
}

/** The latest conversation of each folder, that of the window's folder first. */
function latestByFolder(threads: readonly Working[], folder: string | null): Working[] {
  const changed = ({ updatedAt }: Working) => updatedAt ?? ''
  const latest = new Map<string, Working>()
  for (const thread of threads) {
    const known = latest.get(thread.workspace)
    if (!known || changed(thread) > changed(known)) latest.set(thread.workspace, thread)
  }
  return [...latest.values()].sort((a, b) => {
    const here = Number(b.workspace === folder) - Number(a.workspace === folder)
    return here || (changed(a) === changed(b) ? 0 : changed(a) < changed(b) ? 1 : -1)
  })
}

export async function findRepositories({ api, threads, scratchFolder, folder, folders }: Search): Promise<Found> {
  const repositories: Found['repositories'] = new Map()
  const first = threads.find(isOwn)?.id ?? null
  const rows = latestByFolder(workingThreads(threads, scratchFolder), folder)

  const inspect = async (path: string) => (await api.worktrees?.inspect(path).catch(() => null)) ?? null
  function collect(found: { repository: string; worktrees: WorktreeEntry[] } | null, threadId: string | null) {
    if (found && !repositories.has(found.repository)) {
      repositories.set(found.repository, { threadId, worktrees: found.worktrees })
    }
    return found !== null
  }

  if (folder && folder !== scratchFolder) {
    const found = await inspect(folder)
    const own = rows.find(({ workspace }) => workspace === folder || workspace === found?.repository)
    collect(found, own?.id ?? first)
  }
  await inBatches(rows.slice(0, mostFolders), foldersAtOnce, async ({ id, workspace }) => {
    if (collect(await inspect(workspace), id)) return
    // The host looks only into folders that the person has opened; the Engine knows those of its conversations.
    const told = await listWorktrees(api, id)
    collect(told.ok ? told.value : null, id)
  })
  const known = new Set([scratchFolder, folder, ...rows.map(({ workspace }) => workspace)])
  const others = [...new Set(folders)].filter((path) => path && !known.has(path))
  if (api.worktrees) {
    await inBatches(others.slice(0, mostFolders), foldersAtOnce, async (path) => {
      collect(await inspect(path), first)
    })
  }
  return { repositories, first }
}
