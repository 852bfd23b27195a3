/** A conversation as components follow it. */
import { useCallback, useMemo, useSyncExternalStore } from 'react'
import type { ConversationListing } from './list/listings.ts'
import type { ThreadCommands, ThreadState, ThreadView } from '#renderer/foundation/thread/types.ts'
import { useApp, useRegistry } from './contexts.ts'
import { followThread } from './conversations/pace.ts'
import { conversationView } from './conversations/title.ts'
import type { RosterEntry, SessionRoster } from './conversations/types.ts'

export interface ConversationHandle {
  id: string
  meta: ConversationListing
  view: ThreadView
  state: ThreadState
  commands: ThreadCommands
  /** Reads it whole again. A shared one only for the person it is shown to. */
  reload(person?: string | null): Promise<void>
}

/** The entry of the open conversation, or of the one that is named. The roster tells when it is another. */
function useEntry(id: string | null | undefined): RosterEntry | null {
  const registry = useRegistry()
  const wanted = useApp(({ activeId }) => (id === undefined ? activeId : id))
  return useSyncExternalStore(registry.subscribe, () => registry.get(wanted))
}

/**
 * All of it: drawn again with everything that happens in the conversation, so only for whoever shows it whole. The rest
 * take a part with `useConversationPart`. Null while there is no such conversation.
 */
export function useConversation(id?: string | null): ConversationHandle | null {
  return useConversationPart(whole, id)
}

const whole = (handle: ConversationHandle) => handle

/**
 * What `select` reads off the conversation. It must answer the same thing while nothing has changed: pick a field of the
 * view or the state, don't make a new object. Answers null while there is no such conversation.
 */
export function useConversationPart<Part>(
  select: (conversation: ConversationHandle) => Part,
  id?: string | null,
): Part | null {
  const registry = useRegistry()
  const entry = useEntry(id)
  const handleOf = useMemo(() => entry && createHandles(registry, entry), [registry, entry])
  const follow = useCallback(
    (heard: () => void) => {
      // Its place in the list, the names in it and the language change beside the conversation itself.
      const ends = [registry.subscribe(heard), entry && followThread(entry.conv.store, heard)]
      return () => {
        for (const end of ends) end?.()
      }
    },
    [registry, entry],
  )
  return useSyncExternalStore(follow, () => (handleOf ? select(handleOf()) : null))
}

/** As it is at this moment, for whoever acts on it without showing it. */
export function readConversation(registry: SessionRoster, id: string | null): ConversationHandle | null {
  const entry = registry.get(id)
  return entry && createHandles(registry, entry)()
}

/** Makes one handle for each state of a conversation; everybody who asks in between gets the same. */
function createHandles(registry: SessionRoster, entry: RosterEntry) {
  const { conv } = entry
  const { id } = entry.meta
  const { commands } = conv
  let last: { facts: readonly unknown[]; handle: ConversationHandle } | null = null

  async function reload(person?: string | null) {
    const isOver = registry.get(id) !== entry
    const isSomebodyElse = entry.meta.conversationId !== null && (!person || person !== entry.me)
    if (!isOver && !isSomebodyElse) await conv.stream.reload()
  }

  return () => {
    const state = conv.store.getState()
    const { meta } = entry
    const view = conversationView(state, { vuzezName: registry.vuzezName(), role: meta.role })
    const facts = [state, meta, view]
    if (!last || facts.some((fact, at) => fact !== last?.facts[at])) {
      last = { facts, handle: { id, meta, view, state, commands, reload } }
    }
    return last.handle
  }
}

/** Whether a key press belongs to an input method, which is still composing a word. */
export const isImeComposing = ({ nativeEvent }: { nativeEvent: KeyboardEvent }): boolean =>
  nativeEvent.isComposing || nativeEvent.keyCode === 229
