import { useEffect, useRef } from 'react'
import { focusedElement, giveFocus, hasLayoutBox } from '#renderer/shell/stores/elements.ts'

/** What had the focus when this came has it again when it is gone. If that is gone too, one is at the title again. */
export function useWayBack(): void {
  // Read while drawing: it still has it.
  const opener = useRef(focusedElement())
  useEffect(() => {
    const { current } = opener
    return () => {
      requestAnimationFrame(() => {
        if (focusedElement()) return
        giveFocus(hasLayoutBox(current) ? current : document.querySelector<HTMLElement>('[data-customize-title]'))
      })
    }
  }, [])
}
