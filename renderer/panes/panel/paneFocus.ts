/**
 * A pane takes the focus when the person has called it by a key or a button, not when it merely shows: following the agent
 * must not take the focus away. Nor does it when they have gone on elsewhere before it was there.
 */
import { useEffect, useEffectEvent } from 'react'
import { createStore } from 'zustand/vanilla'
import { personWaits, type StillWaits } from '#renderer/foundation/page/personWaits.ts'
import { endTypingAhead } from '#renderer/shell/keyboard/typingAhead.ts'
import { hookOf } from '#renderer/shell/stores/hook.ts'
import type { Pane } from './pane.ts'

const wanted = createStore<{ pane: Pane; stillWaits: StillWaits } | null>(() => null)
const useWanted = hookOf(wanted)

export const requestPaneFocus = (pane: Pane, stillWaits = personWaits()): void =>
  wanted.setState({ pane, stillWaits }, true)

/** `isReady`: the pane has something that can take the focus. */
export function usePaneFocus(pane: Pane, isReady: boolean, focus: () => void): void {
  const call = useWanted((state) => (state?.pane === pane ? state : null))
  const take = useEffectEvent(focus)
  useEffect(() => {
    if (!call || !isReady) return
    wanted.setState(null, true)
    if (!call.stillWaits()) return
    take()
    endTypingAhead()
  }, [call, isReady])
}
