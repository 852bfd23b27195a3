/*
 * Works out which conversation is on view, null while it is covered, reports it, and marks its
 * ending as seen and its notice as settled once the window is attentive.
 */
import { useEffect } from 'react'
import { markFinishedSeen, reportActiveThread, settleNotice } from '#renderer/foundation/notices/desktop.ts'
import { useConversationCovered } from '#renderer/foundation/slots.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { windowAttentive } from '#renderer/foundation/state/vuzez/attention.ts'
import { endingKey } from './rowChanges.ts'

/** The conversation that this window shows. Whoever comes to it sees how its last turn has ended. */
export function useViewed(): string | null {
  const activeId = useApp(({ activeId }) => activeId)
  const viewed = useConversationCovered() ? null : activeId
  // The key is a string, so the effect below runs again when another turn ends in a conversation
  // that stays open, not on every change of its row.
  const ending = useApp(({ conversations }) => {
    const row = conversations.find(({ id }) => id === viewed)
    return row ? endingKey(row) : null
  })
  useEffect(() => reportActiveThread(viewed), [viewed])
  useEffect(() => {
    if (viewed === null) return
    const look = () => {
      // An ending that comes while the person is elsewhere stays unseen until the window's next
      // focus.
      if (!windowAttentive()) return
      markFinishedSeen(viewed)
      if (ending) settleNotice(ending)
    }
    look()
    addEventListener('focus', look)
    return () => removeEventListener('focus', look)
  }, [viewed, ending])
  return viewed
}
