/**
 * A pane takes the focus when the person has called it by a key or a button, not when it merely shows: following the agent
 * must not take the focus away.
 */
import { useEffect, useEffectEvent } from 'react'
import { createStore } from 'zustand/vanilla'
import { endTypingAhead } from '#renderer/shell/keyboard/typingAhead.ts'
import { hookOf } from '#renderer/shell/stores/hook.ts'
import type { Pane } from './pane.ts'

const wanted = createStore<{ pane: Pane | null }>(() => ({ pane: null }))
const useWanted = hookOf(wanted)

export const requestPaneFocus = (pane: Pane): void => wanted.setState({ pane })

/** They have gone on elsewhere before it was there. */
export function dropPaneFocus(pane: Pane): void {
  if (wanted.getState().pane === pane) wanted.setState({ pane: null })
}

/** `isReady`: the pane has something that can take the focus. */
export function usePaneFocus(pane: Pane, isReady: boolean, focus: () => void): void {
  const isWanted = useWanted((state) => state.pane === pane)
  const take = useEffectEvent(focus)
  useEffect(() => {
    if (!isWanted || !isReady) return
    wanted.setState({ pane: null })
    take()
    endTypingAhead()
  }, [isWanted, isReady])
}
