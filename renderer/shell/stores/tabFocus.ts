/** Who opens the panel by a key notices it: the focus goes to the tab that is pressed in it then. */
import { useEffect } from 'react'
import { createStore } from 'zustand/vanilla'
import { focusedElement, giveFocus, PRESSED_TAB } from './elements.ts'
import { firstInReach } from './focus.ts'
import { hookOf } from './hook.ts'

const asked = createStore<{ from: HTMLElement | null } | null>(() => null)
const useAsked = hookOf(asked)

export const askForTabFocus = (): void => asked.setState({ from: focusedElement() }, true)

/** `isSeen`: the panel is there for it. The first time it is still to be fetched. */
export function useTabFocus(isSeen: boolean): void {
  const call = useAsked()
  useEffect(() => {
    if (!call || !isSeen) return
    asked.setState(null, true)
    requestAnimationFrame(() => {
      // What was opened may want it for itself, or the person has gone on.
      const now = focusedElement()
      if (!now || now === call.from) giveFocus(firstInReach(PRESSED_TAB))
    })
  }, [call, isSeen])
}
