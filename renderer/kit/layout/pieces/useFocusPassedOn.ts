import { type RefObject, useLayoutEffect } from 'react'
import { focusNeighbourOf } from './focusNeighbour.ts'

/** An element that goes with the focus in it, whoever takes it away, leaves it to a neighbour: if asked, in its own parent. */
export function useFocusPassedOn(going: RefObject<HTMLElement | null>, within?: 'parent'): void {
  useLayoutEffect(() => {
    const element = going.current
    return () => {
      if (!element?.contains(document.activeElement)) return
      focusNeighbourOf(element, within === 'parent' ? element.parentElement! : undefined)
    }
  }, [going, within])
}
