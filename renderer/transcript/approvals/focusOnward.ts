/** Where the focus goes when the person has answered: to the next thing that waits for them, else to the composer. */
import { type RefObject, useLayoutEffect } from 'react'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { keepTypingUntilTold } from '#renderer/shell/keyboard/typingAhead.ts'
import { firstInReach, focusComposerOrMain } from '#renderer/shell/stores/focus.ts'

/** The answer that does no harm is the one that gets the focus. */
export function focusDeny(within: Element | null): boolean {
  const control =
    within?.querySelector<HTMLElement>('[data-choice="deny"]') ?? within?.querySelector<HTMLElement>('[data-choice]')
  control?.focus()
  return Boolean(control)
}

/** Many press Enter after the digit or letter that answers: it must neither send a draft nor answer the next question. */
const HABIT_MS = 1_000

function passOverEnter() {
  const { activeElement } = document
  const hear = (event: KeyboardEvent) => {
    stop()
    // One that was typed ahead is meant, and so is one for something to which the person has gone themselves.
    if (event.key !== 'Enter' || !event.isTrusted || document.activeElement !== activeElement) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  // Words can come without a key: pasted by the pointer, or dictated.
  const stops = [listen(window, 'keydown', hear, true), listen(window, 'input', () => stop(), true)]
  function stop() {
    for (const end of stops) end()
  }
  afterTask(stop, HABIT_MS)
}

export function focusNextNeed(): void {
  if (!focusDeny(firstInReach('[data-decision-band]'))) {
    const question = firstInReach('[data-question][data-state="waiting"][tabindex="-1"]')
    if (question) question.focus()
    else focusComposerOrMain()
  }
  passOverEnter()
}

/** For what goes away once its answer has arrived. */
export function useFocusOnward(element: RefObject<HTMLElement | null>, isAnswering: boolean): void {
  useLayoutEffect(() => {
    const answered = element.current
    if (!isAnswering || !answered) return
    const goOn = answered.contains(document.activeElement) ? keepTypingUntilTold() : () => {}
    return () => {
      const isInside = answered.contains(document.activeElement)
      // It is still on the page now; whether it is leaving shows once this drawing is done.
      queueMicrotask(() => {
        if (isInside && !answered.isConnected) focusNextNeed()
        goOn()
      })
    }
  }, [element, isAnswering])
}
