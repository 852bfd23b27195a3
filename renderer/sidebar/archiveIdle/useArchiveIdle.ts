/*
 * Holds a shared lock on the conversation that is active here, so that no window archives it, and
 * starts the idle archiver once the engine is ready on this computer. The archiver is started
 * again on a timer, when the choice of days changes and when the window's visibility changes.
 */
import { useEffect } from 'react'
import { onTheBeat, systemClock } from '#core/clock.ts'
import { followPref } from '#renderer/foundation/kept/prefs.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { showsThread } from './keptThreads.ts'
import { runIdleArchive } from './runIdleArchive.ts'

const lookAgainMs = 1_800_000

/** For as long as the window is there. One that nobody sees leaves it to the others. */
export function useArchiveIdle(): void {
  const api = useHost(({ api }) => api)
  const refresh = useApp(({ refresh }) => refresh)
  const activeId = useApp(({ activeId }) => activeId)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  useEffect(() => (activeId === null ? undefined : showsThread(activeId)), [activeId])
  useEffect(() => {
    if (!isReady || !HOST_CAN.thisComputer) return
    let cancel = () => {}
    const look = () => {
      // Whatever calls this, the earlier timer goes first, so two never run side by side. A hidden
      // window sets none, and becoming visible starts it again.
      cancel()
      if (document.hidden) return
      runIdleArchive({ api, refresh }).catch(() => {})
      cancel = systemClock.after(onTheBeat(systemClock, lookAgainMs), look)
    }
    look()
    const ends = [followPref('archive-idle', look), () => document.removeEventListener('visibilitychange', look)]
    document.addEventListener('visibilitychange', look)
    return () => {
      cancel()
      for (const end of ends) end()
    }
  }, [api, refresh, isReady])
}
