import { type RefObject, useLayoutEffect } from 'react'
import { focusNeighbourOf } from './focusNeighbour.ts'

/** An element that goes with the focus in it, whoever takes it away, leaves it to a neighbour, or to whom `pass` chooses. */
export function useFocusPassedOn(
  going: RefObject<HTMLElement | null>,
  pass: (going: HTMLElement) => void = focusNeighbourOf,
): void {
  useLayoutEffect(() => {
    const element = going.current
    return () => {
      if (element?.contains(document.activeElement)) pass(element)
    }
  }, [going, pass])
}
