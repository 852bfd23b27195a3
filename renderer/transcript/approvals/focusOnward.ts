/** Where the focus goes when the person has answered: to the next thing that waits for them, else to the composer. */
import { type RefObject, useLayoutEffect } from 'react'
import { firstInReach, focusComposerOrMain } from '#renderer/shell/stores/focus.ts'

/** The answer that does no harm is the one that gets the focus. */
export function focusDeny(within: Element | null): boolean {
  const control =
    within?.querySelector<HTMLElement>('[data-choice="deny"]') ?? within?.querySelector<HTMLElement>('[data-choice]')
  control?.focus()
  return Boolean(control)
}

export function focusNextNeed(): void {
  if (focusDeny(firstInReach('[data-decision-band]'))) return
  const question = firstInReach('[data-question][data-state="waiting"][tabindex="-1"]')
  if (question) question.focus()
  else focusComposerOrMain()
}

/** For what goes away once its answer has arrived. */
export function useFocusOnward(element: RefObject<HTMLElement | null>, isAnswering: boolean): void {
  useLayoutEffect(() => {
    const answered = element.current
    if (!isAnswering || !answered) return
    return () => {
      if (!answered.contains(document.activeElement)) return
      // It is still on the page now; whether it is leaving shows once this drawing is done.
      queueMicrotask(() => !answered.isConnected && focusNextNeed())
    }
  }, [element, isAnswering])
}
