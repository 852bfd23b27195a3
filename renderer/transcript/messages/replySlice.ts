/** What a finished reply needs to know of its turn. It stays the same object, whatever else happens in the conversation. */
import { useMemo } from 'react'
import { isOnlyText } from '#renderer/foundation/state/conversations/pace.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { keepFields } from '#renderer/foundation/thread/identity.ts'
import type { ThreadState, ThreadTurn, ToolEntry } from '#renderer/foundation/thread/types.ts'
import { type StripArtifact, turnFileArtifacts } from '#renderer/transcript/slots.ts'

export interface ReplySlice {
  lastOfTurn: boolean
  /** Only the last reply of a turn has any. */
  artifacts: readonly StripArtifact[]
  turnInfo: ThreadTurn | null
}

const empty: ReplySlice = { lastOfTurn: false, artifacts: [], turnInfo: null }

export function useReplySlice(replyId: string, turnId: string | null, folder: string | null): ReplySlice {
  const read = useMemo(() => turnId && createSliceReader(replyId, turnId, folder), [replyId, turnId, folder])
  return useConversationPart(({ state }) => (read ? read(state) : empty)) ?? empty
}

export function createSliceReader(replyId: string, turnId: string, folder: string | null) {
  let seen: ThreadState | null = null
  let slice = empty

  function sliceOf({ entries, turns }: ThreadState): ReplySlice {
    const lastOfTurn =
      entries.all.findLast((entry) => entry.kind === 'reply' && entry.turnId === turnId)?.id === replyId
    const isCall = (entry: (typeof entries.all)[number]): entry is ToolEntry =>
      entry.kind === 'tool' && entry.turnId === turnId
    return {
      lastOfTurn,
      artifacts: lastOfTurn ? turnFileArtifacts(entries.all.filter(isCall), turnId, folder) : empty.artifacts,
      turnInfo: turns.get(turnId) ?? null,
    }
  }

  return (state: ThreadState): ReplySlice => {
    // Every finished reply on the screen is asked at every word of the one that streams.
    if (state !== seen && !(seen && isOnlyText(state, seen))) slice = keepFields(slice, sliceOf(state))
    seen = state
    return slice
  }
}
