/** In its own conversation a Vuzez says what it is doing, right where one would ask. */
import { useCalmLive } from '#renderer/foundation/kept/appearance.ts'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import { useApp, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { type ConversationHandle, useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import styles from './around.module.css'

/** Who answers in a conversation, and whether it is the one in which they are at home. */
export function usePersona(conversationId: string | undefined): { name: string; isAtHome: boolean } {
  const { crew } = useCrew()
  const name = useVuzezStatus(({ name }) => name)
  const isHome = useApp(({ homeId }) => homeId === conversationId)
  const member = conversationId ? crew.ossels.find(({ homeThreadId }) => homeThreadId === conversationId) : undefined
  return { name: member?.name ?? name, isAtHome: isHome || member !== undefined }
}

function captionOf({ view }: ConversationHandle): string {
  const agent = view.agents.find(({ state }) => state === 'running' || state === 'starting' || state === 'stopping')
  return agent?.stepText || agent?.reason || view.vuzez.caption
}

export function ActivityLine({ conversationId, name }: { conversationId: string | undefined; name: string }) {
  const own = useConversationPart(captionOf, conversationId)
  const general = useVuzezStatus(({ caption }) => caption)
  return (
    <p
      role="status"
      aria-live={useCalmLive()}
      dir="auto"
      className={`cut ${styles.activity}`}
      data-vuzez-activity-line=""
    >
      {own || general || translate('vuzez.mode.activity_working', { vuzez: name })}
    </p>
  )
}
