import { useEffect, useState } from 'react'
import type { ListedApproval } from '#core/engine/asks.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

export interface AnsweredApprovals {
  rows: readonly ListedApproval[]
  loaded: boolean
  /** Nothing could be read, and nothing is known from before. */
  failed: boolean
}

const unread: AnsweredApprovals = { rows: [], loaded: false, failed: false }

/** What this computer's agents have asked for and got an answer to. Another `refresh` reads it again. */
export function useAnsweredApprovals(refresh: unknown): AnsweredApprovals {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const [answered, setAnswered] = useState(unread)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number is the reason to read again
  useEffect(() => {
    if (!isReady) return
    let isOver = false
    void ask(api, 'GET /v1/approvals', { query: { limit: 40 } }).then(({ answer, body }) => {
      // An Engine without such a list has nothing to show, and nothing to complain of.
      if (isOver || answer?.status === 404) return
      const rows = body?.filter(({ outcome }) => outcome !== 'pending')
      setAnswered((before) =>
        rows ? { rows, loaded: true, failed: false } : { ...before, loaded: true, failed: before.rows.length === 0 },
      )
    })
    return () => {
      isOver = true
    }
  }, [api, isReady, refresh])
  return answered
}
