/** What rows of every kind keep while they are drawn. */
import { type SetStateAction, useCallback, useState } from 'react'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'

/** A value that belongs to the conversation in which it was set. In any other it is `fallback`. */
export function useThreadScopedState<Value>(threadId: string | null, fallback: Value) {
  const [kept, keep] = useState<{ threadId: string | null; value: Value } | null>(null)
  const set = useCallback(
    (next: SetStateAction<Value>) =>
      keep((before) => {
        const current = before?.threadId === threadId ? before.value : fallback
        return { threadId, value: next instanceof Function ? next(current) : next }
      }),
    [threadId, fallback],
  )
  return [kept?.threadId === threadId ? kept.value : fallback, set] as const
}

export const useCurrentThreadId = (fallback: string | null = null): string | null =>
  useConversationPart(({ state, meta }) => state.threadId || meta.threadId) ?? fallback
