/*
 * Runs the notice hooks for as long as it is mounted and draws nothing itself, except for the
 * watch on replayed work. A click on a desktop notice comes back through the bridge's `onOpen`,
 * which hands its place to `openNoticePlace` together with the app's `reveal`. Without that bridge
 * no click is listened for.
 */
import { type ReactNode, useEffect } from 'react'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { openNoticePlace } from './openNoticePlace.ts'
import { useConversationNotices } from './useConversationNotices.ts'
import { useNeedsAnnouncer } from './useNeedsAnnouncer.ts'
import { useRoutineNotices } from './useRoutineNotices.ts'

const MaintainerWatch = lazyPart(
  async () => (await import('#renderer/foundation/maintainer/MaintainerWatch.ts')).MaintainerWatch,
)

/** Tells the person what happens while they look elsewhere, and leads them there. */
export function ShellServices(): ReactNode {
  const reveal = useApp(({ reveal }) => reveal)
  const api = useHost(({ api }) => api)
  const isReplay = useHost(({ state }) => state.replay)
  // Null unless somebody is signed in and has an id, which keeps the watch from being mounted for
  // nobody.
  const person = useHost(({ state: { account } }) => (account.signedIn && account.person?.id) || null)
  useConversationNotices()
  useNeedsAnnouncer()
  useRoutineNotices()
  useEffect(
    () => (globalThis as Partial<PageGlobals>).ridavuzNotify?.onOpen((place) => openNoticePlace(place, reveal)),
    [reveal],
  )
  // Only recorded work shows repositories that are looked after.
  return isReplay && person ? <MaintainerWatch api={api} person={person} /> : null
}
