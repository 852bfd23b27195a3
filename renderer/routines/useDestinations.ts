/** What the conversations are called in which work reports. */
import { useSyncExternalStore } from 'react'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export function useVuzezName(): string {
  const registry = useRegistry()
  // Both functions are handed over without their registry, so they must work without `this`.
  return useSyncExternalStore(registry.subscribe, registry.vuzezName)
}

/** "In Notes for release 2.8", "A new session each time". */
export function useDestinationText(): (threadId: string | null | undefined) => string {
  const name = useVuzezName()
  const homeId = useApp(({ homeId }) => homeId)
  const conversations = useApp(({ conversations }) => conversations)
  // Covers conversations that are not in `conversations`, from which a title is taken first.
  const { rows } = useThreadSummaries(
    useHost(({ api }) => api),
    false,
  )
  // Goes from the surest to the vaguest: no id, the home, a known title, and last the general
  // text.
  return (threadId) => {
    // Null, undefined and an empty id all mean a new conversation.
    if (!threadId) return translate('routines.where.new')
    if (threadId === homeId) return translate('routines.where.home', { name })
    const summary = rows.get(threadId)
    const title =
      conversations.find(({ id }) => id === threadId)?.title ?? (summary && conversationTitle(null, summary))
    // An empty title counts as none, so the text never names a conversation with nothing.
    return title ? translate('routines.where.in', { title }) : translate('routines.where.other')
  }
}
