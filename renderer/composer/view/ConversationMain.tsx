/** The middle of the window: the open conversation, or the page on which one begins. */
import { type ReactNode, useEffect } from 'react'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { ConversationView, LateConversation } from './ConversationView.tsx'
import { NewConversationView } from './NewConversationView.tsx'
import { SheetAtmosphere, useOceanAtmosphere } from './slots.ts'
import styles from './view.module.css'

export function ConversationMain(): ReactNode {
  const activeId = useApp(({ activeId }) => activeId)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // Null while the conversation isn't listed yet.
  const isShared = useConversationPart(({ meta }) => meta.conversationId !== null)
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
      <SheetAtmosphere />
      {activeId === null ? (
        <NewConversationView />
      ) : (
        // What one person has seen of a shared conversation is not for the next.
        <ConversationView key={isShared ? JSON.stringify([person, activeId]) : activeId} id={activeId} />
      )}
    </main>
  )
}
