/*
 * Works out what a conversation is called and whose home it is. The owner is looked for first, and
 * the title falls back from the owner's name to the conversation's own title and then to an empty
 * string.
 */
import { useSyncExternalStore } from 'react'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { useApp, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { conversationTitle } from '#renderer/foundation/state/conversations/title.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'

/** Who is at home in the conversation: the Vuzez itself, or one of its crew. */
export function useHomeOwner(id: string): { name: string; member: VuzezIdentity | null } | null {
  const registry = useRegistry()
  const name = useSyncExternalStore(registry.subscribe, registry.vuzezName)
  // The app's homeId is tested before the crew, so an id that fits both counts as the Vuzez's own
  // home, with no member.
  const isHome = useApp(({ homeId }) => homeId === id)
  const member = useCrew().crew.ossels.find(({ homeThreadId }) => homeThreadId === id)
  if (isHome) return { name, member: null }
  return member ? { name: member.name, member } : null
}

export function useTitle(id: string): string {
  const own = useConversationPart(({ state, meta }) => conversationTitle(state, meta), id)
  return useHomeOwner(id)?.name ?? own ?? ''
}
