import { type RefObject, useLayoutEffect } from 'react'
import { focusComposerOrMain, focusedElement, isInReach } from '#renderer/shell/stores/focus.ts'
import { giveFocus } from '#renderer/shell/stores/elements.ts'

/** The focus comes to `first`. When `view` goes and nobody else has it, it is back where it was; failing that, one writes on. */
export function useFocusBack(view: RefObject<HTMLElement | null>, first: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = view.current
    const origin = focusedElement()
    giveFocus(first.current)
    return () => {
      const goBack = () => isInReach(origin) && giveFocus(origin)
      // What was covered is in reach only once this drawing is done.
      const focused = focusedElement()
      if ((focused && !element?.contains(focused)) || goBack()) return
      queueMicrotask(() => focusedElement() || goBack() || focusComposerOrMain())
    }
  }, [view, first])
}
