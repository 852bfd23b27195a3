/** Who looks at a shared conversation in this window's view of it, and telling the others that this person does. */
import { useEffect, useRef, useSyncExternalStore } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { systemClock } from '#core/clock.ts'
import { composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { createPresenceClient, createPresenceMap, type PresenceClient } from '#renderer/foundation/thread/presence.ts'

const presence = createPresenceMap()

export const usePresentPeople = (conversationId: string | null) =>
  useSyncExternalStore(presence.subscribePresence, () => presence.presenceOf(conversationId))

/** As long as there is an id. What is typed is read off the composer of that conversation. */
export function useGroupDraftPresence(
  host: Pick<HostApi, 'request'>,
  conversationId: string | null,
  canSend: boolean,
): void {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const client = useRef<PresenceClient | null>(null)
  const mayType = useRef(canSend)
  useEffect(() => {
    mayType.current = canSend
    client.current?.setCanSend(canSend)
  }, [canSend])

  useEffect(() => {
    if (conversationId === null) return
    const own = createPresenceClient({
      ...{ host, clock: systemClock, presence, conversationId, canSend: mayType.current },
      visible: document.visibilityState === 'visible',
    })
    client.current = own
    const field = `main[data-conversation="${CSS.escape(conversationId)}"] [data-composer] textarea`
    function hear({ target }: Event) {
      if (target instanceof HTMLTextAreaElement && target.matches(field)) own.setDraft(target.value)
    }
    // What was sent leaves the field without a key.
    const off = composerStore(draftScope(person, conversationId)).subscribe(({ text }) => text || own.setDraft(''))
    const look = () => own.setVisible(document.visibilityState === 'visible')
    for (const event of ['input', 'keyup']) document.addEventListener(event, hear, true)
    document.addEventListener('visibilitychange', look)
    return () => {
      for (const event of ['input', 'keyup']) document.removeEventListener(event, hear, true)
      document.removeEventListener('visibilitychange', look)
      off()
      client.current = null
      own.stop()
    }
  }, [host, conversationId, person])
}
