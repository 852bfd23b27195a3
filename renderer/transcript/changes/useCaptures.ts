import { useEffect, useMemo, useReducer } from 'react'
import type { CallChanges } from '#core/engine/git.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { type CallRef, captureCallChanges, forgetUnavailable, readCaptures } from './captures.ts'

const pendingMs = 1500
/** Then it is up to the person to ask on. */
const mostTries = 4

export interface CapturedCalls {
  /** What is known of each; null for one that is being asked for. */
  changes: readonly (CallChanges | null)[]
  retry(): void
}

/** `calls` must stay the same list while they are the same calls. */
export function useCaptures(api: EngineHost, threadId: string, calls: readonly CallRef[]): CapturedCalls {
  const [answers, noteAnswer] = useReducer((count: number) => count + 1, 0)
  const [asked, askAgain] = useReducer((count: number) => count + 1, 0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: asked for again, it asks again
  useEffect(() => {
    let isOver = false
    let timer: ReturnType<typeof setTimeout> | undefined
    async function look(tries: number) {
      const isPending = await captureCallChanges(api, threadId, calls)
      if (isOver) return
      noteAnswer()
      if (isPending && tries < mostTries) timer = setTimeout(look, pendingMs, tries + 1)
    }
    void look(1)
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [api, threadId, calls, asked])

  // biome-ignore lint/correctness/useExhaustiveDependencies: what was read lies beside the component
  return useMemo(
    () => ({
      changes: readCaptures(api, threadId, calls),
      retry() {
        forgetUnavailable(api, threadId, calls)
        askAgain()
      },
    }),
    [api, threadId, calls, answers, asked],
  )
}
