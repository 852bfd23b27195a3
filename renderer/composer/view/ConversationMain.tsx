/** The middle of the window: the open conversation, or the page on which one begins. */
import { type ReactNode, useEffect, useState } from 'react'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { ConversationView, LateConversation } from './ConversationView.tsx'
import { NewConversationView } from './NewConversationView.tsx'
import { useOceanAtmosphere } from './slots.ts'
import styles from './view.module.css'

export function ConversationMain(): ReactNode {
  const activeId = useApp(({ activeId }) => activeId)
  // Null while the conversation isn't listed yet.
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null)
  const viewKey = useViewKey(activeId, isShared === true)
  const ocean = useOceanAtmosphere()

  // The first picture doesn't wait for what draws a conversation, and neither does the first message.
  useEffect(() => void LateConversation.load().catch(() => {}), [])

  return (
    <main
      className={styles.main}
      data-conversation={isShared === null ? 'new' : activeId}
      data-ocean-surface={ocean?.surface}
      data-ocean-phase={ocean?.phase}
    >
      {activeId === null ? <NewConversationView /> : <ConversationView key={viewKey} id={activeId} />}
    </main>
  )
}

/**
 * What one person has seen of a shared conversation is not for the next. That it is one shows when it is listed: until then
 * somebody may be writing already, and goes on in the same field.
 */
function useViewKey(id: string | null, isShared: boolean): string {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const [known, setKnown] = useState({ id, person, isShared, key: 0 })
  if (known.id === id && known.person === person && known.isShared === isShared) return `${id} ${known.key}`
  const isForSomebodyElse = known.id === id && known.person !== person && (known.isShared || isShared)
  const key = isForSomebodyElse ? known.key + 1 : known.key
  setKnown({ id, person, isShared, key })
  return `${id} ${key}`
}
