import { useMemo } from 'react'
import { isOnlyText } from '#renderer/foundation/state/conversations/pace.ts'
import { type ConversationHandle, useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import type { MediaRef } from './refs.ts'

interface TurnMedia {
  thread: string
  refs: readonly MediaRef[]
}

/**
 * What `find` finds in a turn of the open conversation: the same object as long as it finds the same. Null where only other
 * computers have the files. Whoever asks keeps `find` until it should look for something else.
 */
export function useTurnMedia(
  turn: string,
  find: (state: ThreadState, turn: string) => readonly MediaRef[],
): TurnMedia | null {
  const read = useMemo(() => createReader(turn, find), [turn, find])
  return useConversationPart(read)
}

function createReader(turn: string, find: (state: ThreadState, turn: string) => readonly MediaRef[]) {
  let seen: ThreadState | null = null
  let media: TurnMedia | null = null

  function look(state: ThreadState): TurnMedia | null {
    const thread = state.threadId
    return thread && state.turns.has(turn) ? { thread, refs: find(state, turn) } : null
  }

  return ({ meta, state }: ConversationHandle): TurnMedia | null => {
    if (meta.kind !== 'thread') return null
    // Everything that shows media is asked at every word of a reply that streams.
    if (state !== seen && !(seen && isOnlyText(state, seen))) {
      const now = look(state)
      if (JSON.stringify(now) !== JSON.stringify(media)) media = now
    }
    seen = state
    return media
  }
}
