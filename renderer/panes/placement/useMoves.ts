/*
 * Reads where a conversation is and, while it moves, follows the move to its end and reports that
 * in a toast. The effect hangs on whether it is moving and not on the placement itself, so a new
 * placement object in the same state does not start a second follow.
 */
import { useEffect } from 'react'
import type { Placement } from '#core/engine/placements.ts'
import { followMove, usePlacement } from '#renderer/foundation/cloud/placement.ts'
import { getPlacesSnapshot, usePlaces } from '#renderer/foundation/cloud/stores.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'

/** Where a conversation is. While it moves the window looks how that ends, and says so if it was undone. */
export function useMoves(thread: string | null): Placement | null {
  const api = useHost(({ api }) => api)
  const refresh = useApp(({ refresh }) => refresh)
  const isOffered = usePlaces(({ placement }) => placement)
  const toasts = useToastManager()
  const placement = usePlacement(api, thread, isOffered)
  const isMoving = placement?.state === 'moving'
  useEffect(() => {
    if (!isMoving || thread === null) return
    void followMove(api, thread, (ended) => {
      // Comes before the outcome is looked at, so the app is refreshed after a failed move as
      // well.
      void refresh(true)
      if (!ended) return void toasts.add({ title: translateLive('placement.not_moved'), data: { tone: 'error' } })
      const { environment_id: there, name } = ended.to
      // Used when the placement carries no name; with neither, the text gets an empty one.
      const known = getPlacesSnapshot().cloud?.find(({ id }) => id === there)?.name
      const isHome = ended.state === 'home'
      toasts.add({
        title: isHome
          ? translateLive('placement.brought_back')
          : translateLive('placement.continuing', { name: name ?? known ?? '' }),
      })
    })
  }, [api, thread, isMoving, refresh, toasts])
  return placement
}
