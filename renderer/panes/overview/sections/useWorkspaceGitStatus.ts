import { useEffect, useState } from 'react'
import type { GitStatus } from '#core/engine/git.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { ownerOf } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { readGitStatus, resolveGitScope } from '#renderer/foundation/workspace/git.ts'

/** How git stands in the checkout of a conversation, or of the window. Null until that is known, and where nobody can tell. */
export function useWorkspaceGitStatus(threadId: string | null): GitStatus | null {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const owner = useHost(({ state }) => ownerOf(state))
  const branch = useApp(({ workspace }) => workspace?.branch)
  const changes = useApp(({ changes }) => changes)
  const key = folder === null ? null : JSON.stringify([owner, threadId])
  const [told, setTold] = useState<{ key: string; status: GitStatus | null } | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another branch or other changes are the reason to look again
  useEffect(() => {
    if (folder === null || key === null) return
    let isOver = false
    async function look(folder: string, key: string) {
      const scope = await resolveGitScope(api, threadId, folder)
      const result = await readGitStatus(api, scope)
      if (!isOver) setTold({ key, status: result.ok ? result.value : null })
    }
    void look(folder, key).catch(() => {})
    return () => {
      isOver = true
    }
  }, [api, key, folder, threadId, branch, changes])
  return told && told.key === key ? told.status : null
}
