/** Who opens the panel by a key notices it: the focus goes to the tab that is pressed in it then. */
import { useEffect } from 'react'
import { personWaits, type StillWaits } from '#renderer/foundation/page/personWaits.ts'
import { createStore } from 'zustand/vanilla'
import { focusedElement, giveFocus, PRESSED_TAB } from './elements.ts'
import { firstInReach } from './focus.ts'
import { hookOf } from './hook.ts'

const asked = createStore<{ from: HTMLElement | null; stillWaits: StillWaits } | null>(() => null)
const useAsked = hookOf(asked)

export const askForTabFocus = (): void => asked.setState({ from: focusedElement(), stillWaits: personWaits() }, true)

/** `isSeen`: the panel is there for it. The first time it is still to be fetched. */
export function useTabFocus(isSeen: boolean): void {
  const call = useAsked()
  useEffect(() => {
    if (!call || !isSeen) return
    asked.setState(null, true)
    requestAnimationFrame(() => {
      // What was opened may want it for itself.
      const now = focusedElement()
      if (call.stillWaits() && (!now || now === call.from)) giveFocus(firstInReach(PRESSED_TAB))
    })
  }, [call, isSeen])
}
