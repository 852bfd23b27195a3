/** With which model, and by whom, a thread of this computer is answered. */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { z } from '#core/schema.ts'
import { lookAs } from '#renderer/foundation/failure/ask.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { parseExecutor } from '#renderer/foundation/state/summaries/executor.ts'
import { record, wordsOrNone } from '#core/records/open.ts'

export const ThreadModelSettings = record(() => ({
  model: wordsOrNone,
  model_provider: wordsOrNone,
  model_provider_id: wordsOrNone,
  reasoning_effort: wordsOrNone,
  workspace: wordsOrNone,
  executor: z.unknown().optional().transform(parseExecutor),
}))
export type ThreadModelSettings = z.infer<typeof ThreadModelSettings>

const ThreadAnswer = record(() => ({ thread: ThreadModelSettings }))

/** The setter is for whoever has changed them; what it is told of another thread counts for nothing. */
export function useThreadSettings(threadId: string | null | undefined) {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const [known, setKnown] = useState<{ id: string; settings: ThreadModelSettings } | null>(null)
  const current = useRef(threadId)
  useLayoutEffect(() => {
    current.current = threadId
  })
  const set = useCallback((id: string, settings: ThreadModelSettings) => {
    if (id === current.current) setKnown({ id, settings })
  }, [])

  useEffect(() => {
    if (!threadId || !isReady) return
    let isOver = false
    void lookAs(api, ThreadAnswer, 'GET /v1/threads/{id}', { params: { id: threadId } }).then((read) => {
      if (read && !isOver) set(threadId, read.thread)
    })
    return () => {
      isOver = true
    }
  }, [api, isReady, threadId, set])

  return [known && known.id === threadId ? known.settings : null, set] as const
}
