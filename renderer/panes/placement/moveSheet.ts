/** Asking for the sheet in which a conversation moves to the cloud or back. Its row in the overview shows it. */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { PlacementTarget } from '#core/engine/placements.ts'
import type { CloudEnvironment } from '#renderer/foundation/cloud/environmentRecords.ts'

type Direction = PlacementTarget['kind']

const store = createStore<{ asked: { thread: string; to: Direction } | null }>(() => ({ asked: null }))

export const openMoveSheet = (thread: string, to: Direction): void => store.setState({ asked: { thread, to } })
export const closeMoveSheet = (): void => store.setState({ asked: null })

/** Where to, or null. Once the overview is put away, or shows another conversation, nobody asks any more. */
export function useMoveSheet(thread: string | null): Direction | null {
  useEffect(
    () => () => {
      if (store.getState().asked?.thread === thread) closeMoveSheet()
    },
    [thread],
  )
  return useStore(store, ({ asked }) => (asked?.thread === thread ? asked.to : null))
}

/** Whether it has room for one more conversation, or has one already. */
export const canTake = ({ canSave, computerId, lifecycle }: CloudEnvironment): boolean =>
  (canSave || computerId !== null) && lifecycle?.deletionPending !== true
