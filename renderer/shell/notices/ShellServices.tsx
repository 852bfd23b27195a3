import { type ReactNode, useEffect } from 'react'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { openNoticePlace } from './openNoticePlace.ts'
import { useConversationNotices } from './useConversationNotices.ts'
import { useNeedsAnnouncer } from './useNeedsAnnouncer.ts'
import { useRoutineNotices } from './useRoutineNotices.ts'

/** Tells the person what happens while they look elsewhere, and leads them there. */
export function ShellServices(): ReactNode {
  const reveal = useApp(({ reveal }) => reveal)
  useConversationNotices()
  useNeedsAnnouncer()
  useRoutineNotices()
  useEffect(
    () => (globalThis as Partial<PageGlobals>).ridavuzNotify?.onOpen((place) => openNoticePlace(place, reveal)),
    [reveal],
  )
  return null
}
