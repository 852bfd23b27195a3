import { useEffect, useState } from 'react'
import type { ListedApproval } from '#core/engine/asks.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { ThreadCommands } from '#renderer/foundation/thread/types.ts'

export interface AnsweredApprovals {
  rows: readonly ListedApproval[]
  loaded: boolean
  /** Nothing could be read, and nothing is known from before. */
  failed: boolean
}

const unread: AnsweredApprovals = { rows: [], loaded: false, failed: false }

const mostRead = 40

async function readOwn(api: EngineHost) {
  const { answer, body } = await ask(api, 'GET /v1/approvals', { query: { limit: mostRead } })
  // An Engine without such a list has nothing to show, and nothing to complain of.
  return answer?.status === 404 ? 'away' : (body ?? null)
}

/**
 * What this computer's agents have asked for and got an answer to, or those of a conversation that is `shared`. Another
 * `refresh` reads it again.
 */
export function useAnsweredApprovals(
  refresh: unknown,
  shared: Pick<ThreadCommands, 'listApprovals'> | null,
): AnsweredApprovals {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const [answered, setAnswered] = useState(unread)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number is the reason to read again
  useEffect(() => {
    if (!shared && !isReady) return
    let isOver = false
    void (shared ? shared.listApprovals(mostRead) : readOwn(api)).then((all) => {
      if (isOver || all === 'away') return
      const rows = all?.filter(({ outcome }) => outcome !== 'pending')
      setAnswered((before) =>
        rows ? { rows, loaded: true, failed: false } : { ...before, loaded: true, failed: before.rows.length === 0 },
      )
    })
    return () => {
      isOver = true
    }
  }, [api, shared, isReady, refresh])
  return answered
}
