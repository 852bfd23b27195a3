/** How git sees the folder of the review. Asked when the window has read its changes anew, and never by the clock. */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { GitStatus } from '#core/engine/git.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { type GitScope, readGitStatus, resolveGitScope } from '#renderer/foundation/workspace/git.ts'

export interface ReviewGit {
  /** Null until it is known, and where git can't tell. */
  scope: GitScope | null
  status: GitStatus | null
  /** It was asked and couldn't say. */
  unavailable: boolean
  refresh(): Promise<void>
  /** What the Engine says after a change that was made here. */
  take(status: GitStatus): void
}

interface Known {
  /** What it was asked for. */
  place: string
  scope: GitScope | null
  status: GitStatus | null
  unavailable: boolean
}

/** `threadId`: the conversation whose checkout is meant; null for the window's folder. */
export function useReviewGitStatus(threadId: string | null, enabled: boolean): ReviewGit {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const changesRead = useApp(({ changesRead }) => changesRead)
  const [begin] = useState(latest)
  const place = `${threadId} ${folder}`
  const nothing: Known = { place, scope: null, status: null, unavailable: false }
  const [known, setKnown] = useState(nothing)
  const now = known.place === place ? known : nothing
  const scope = useRef(now.scope)
  scope.current = now.scope

  const refresh = useCallback(async () => {
    if (!folder) return
    const isLatest = begin()
    const asked = scope.current ?? (await resolveGitScope(api, threadId, folder))
    const told = await readGitStatus(api, asked)
    if (!isLatest()) return
    // Not being able to say is no reason to forget.
    setKnown((old) => {
      const before = old.place === place ? old.status : null
      return { place, scope: asked, status: told.ok ? told.value : before, unavailable: !told.ok }
    })
  }, [api, threadId, folder, place, begin])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each reading of the changes is a reason to look
  useEffect(() => {
    if (enabled && isReady) void refresh()
    return () => void begin()
  }, [enabled, isReady, refresh, changesRead, begin])

  const take = useCallback(
    (status: GitStatus) => {
      begin()
      setKnown((old) => (old.place === place ? { ...old, status, unavailable: false } : old))
    },
    [begin, place],
  )
  const { status, unavailable } = now
  return useMemo(
    () => ({ scope: now.scope, status: status?.git_repo ? status : null, unavailable, refresh, take }),
    [now.scope, status, unavailable, refresh, take],
  )
}
