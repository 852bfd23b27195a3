/** The branch of the folder that a conversation works in, and the other worktrees of its repository. */
import { useCallback, useEffect, useState } from 'react'
import type { EngineWorktree, GitStatus } from '#core/engine/git.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { readGitStatus, resolveGitScope } from '#renderer/foundation/workspace/git.ts'
import { listWorktrees } from '#renderer/foundation/workspace/worktrees.ts'

/** The last that anybody has read: a conversation that opens shows them at once. */
let lastWorktrees: readonly EngineWorktree[] = []

const isAmong = (worktrees: readonly EngineWorktree[], folder: string | null) =>
  folder !== null && worktrees.some(({ path, prunable }) => !prunable && samePath(path, folder))

export async function readWorktrees(host: EngineHost, threadId: string | null): Promise<readonly EngineWorktree[]> {
  const told = await listWorktrees(host, threadId)
  if (!told.ok || told.value.worktrees.length === 0) return []
  lastWorktrees = told.value.worktrees
  return lastWorktrees
}

/** The worktrees of a folder's repository. Those that are known stay while nobody can tell. */
export function useWorktrees(threadId: string | null, folder: string | null) {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const changes = useApp(({ changesRead }) => changesRead)
  const [worktrees, setWorktrees] = useState(() => (isAmong(lastWorktrees, folder) ? lastWorktrees : []))
  const [begin] = useState(latest)

  const read = useCallback(async () => {
    const isLatest = begin()
    if (!HOST_CAN.files || !folder || !isReady) return
    const found = await readWorktrees(api, threadId)
    if (isLatest() && (found.length > 0 || !isAmong(lastWorktrees, folder))) setWorktrees(found)
  }, [begin, api, threadId, folder, isReady])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the changes are read whenever something may have happened
  useEffect(() => {
    void read()
    return () => void begin()
  }, [read, begin, changes])
  return { worktrees, read }
}

interface Checkout {
  folder: string
  status: GitStatus
}

export function useCheckout(threadId: string | null, folder: string | null) {
  const api = useHost(({ api }) => api)
  const windowFolder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const changes = useApp(({ changesRead }) => changesRead)
  const [checkout, setCheckout] = useState<Checkout | null>(null)
  const { worktrees, read: readTrees } = useWorktrees(threadId, folder)
  const [begin] = useState(latest)

  const readStatus = useCallback(async () => {
    const isLatest = begin()
    if (!HOST_CAN.files || !folder || !windowFolder || !isReady) return
    const scope = await resolveGitScope(api, threadId, windowFolder)
    const [status, preview] = await Promise.all([
      readGitStatus(api, scope),
      api.worktrees?.preview(folder).catch(() => null),
    ])
    if (!isLatest()) return
    if (!status.ok) return setCheckout(null)
    const isBound = status.value.ahead || status.value.behind
    // Without an upstream, it is compared with the branch of the main checkout.
    const counts = !isBound && preview?.kind === 'ready' ? { ahead: preview.ahead, behind: preview.behind } : {}
    setCheckout({ folder, status: { ...status.value, ...counts } })
  }, [begin, api, threadId, folder, windowFolder, isReady])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the changes are read whenever something may have happened
  useEffect(() => {
    void readStatus()
    return () => void begin()
  }, [readStatus, begin, changes])
  const read = () => Promise.all([readStatus(), readTrees()])

  const status = checkout?.folder === folder ? checkout?.status : null
  const isUsable = status?.git_repo && !status.status_unavailable && HOST_CAN.files
  return { status: isUsable ? status : null, worktrees, read }
}
