import { focusableElements, focusedElement } from '#renderer/shell/stores/focus.ts'

/**
 * Makes a ref for what may go away while it has the focus: then the focus goes on in the part of the page around it that
 * `home` names, to what `preferred` names or else to the first stop.
 */
export const handsFocusWithin = (home: string, preferred?: string) => (element: HTMLElement | null) => {
  const around = element?.closest<HTMLElement>(home)
  return () => {
    if (!around || !element?.contains(document.activeElement)) return
    // It is still on the page now; whether it is leaving shows once this drawing is done.
    queueMicrotask(() => {
      if (element.isConnected || focusedElement()) return
      const stops = focusableElements(around)
      const next = (preferred && stops.find((stop) => stop.matches(preferred))) || stops[0] || around
      if (next === around) around.tabIndex = -1
      next.focus({ preventScroll: true })
    })
  }
}

/** For what may go away while it has the focus, together with all of its row. */
export const handsFocusInPage = handsFocusWithin('[data-settings-page]')
