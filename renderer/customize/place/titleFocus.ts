/** The focus goes to the title of a page that was just opened, which may come later than the place around it. */
import { createContext, type RefObject, useCallback, useEffect, useRef } from 'react'
import { personWaits, type StillWaits } from '#renderer/foundation/page/personWaits.ts'
import { useLayout } from '#renderer/foundation/state/contexts.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'

export const TitleFocusContext = createContext((_title: HTMLElement | null) => {})

/** Answers what each title calls when it is there. */
export function useTitleFocus(place: RefObject<HTMLElement | null>, group: string) {
  const medium = useLayout(({ medium }) => medium)
  const setLeft = useLayout(({ setLeft }) => setLeft)
  const stillWaits = useRef<StillWaits | null>(null)

  const take = useCallback((title: HTMLElement | null) => {
    // The page before may have taken the focus along.
    if ((stillWaits.current?.() || !focusedElement()) && giveFocus(title)) stillWaits.current = null
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another group is another page to begin with
  useEffect(() => {
    if (!medium) setLeft(false)
    const element = place.current
    stillWaits.current = personWaits()
    // Next frame: what closed just now may still be giving the focus back.
    const frame = requestAnimationFrame(() => take(element?.querySelector('[data-customize-title]') ?? null))
    return () => cancelAnimationFrame(frame)
  }, [group, take])

  useEffect(() => {
    if (medium) return
    setLeft(false)
    // Who writes here goes on writing.
    const element = place.current
    if (!element?.contains(focusedElement())) giveFocus(element?.querySelector<HTMLElement>('[data-customize-title]'))
  }, [medium, setLeft, place])

  return take
}
