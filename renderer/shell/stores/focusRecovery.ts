/** The focus never stays on nothing because the thing that had it was closed, hidden or removed. */
import { useEffect } from 'react'
import type { Off } from '#core/signal.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { all, COMPOSER_FIELD, focusedElement, giveFocus, hasLayoutBox } from './elements.ts'
import { PASSING } from './focus.ts'

/** Whoever removed it has the first word; what fades out is gone by the second look. */
const LOOKS_MS = [60, 400]

const isShown = (element: HTMLElement | null | undefined): element is HTMLElement =>
  hasLayoutBox(element) && !element.closest('[inert]')

function installFocusRecovery(): Off {
  let last: HTMLElement | null = null
  let timers: ReturnType<typeof setTimeout>[] = []

  function recover(lost: HTMLElement) {
    if (focusedElement() || isShown(lost) || !document.hasFocus()) return
    const candidates = [last, ...all(COMPOSER_FIELD), ...all('[data-vuzez-row] button')]
    candidates.some((one) => isShown(one) && giveFocus(one))
  }

  function watch(element: EventTarget | null) {
    if (!(element instanceof HTMLElement)) return
    timers.forEach(clearTimeout)
    timers = LOOKS_MS.map((ms) => setTimeout(recover, ms, element))
  }

  const ends = [
    listen(document, 'focusin', () => {
      const element = focusedElement()
      if (element && !element.closest(PASSING)) last = element
    }),
    listen(document, 'focusout', ({ target, relatedTarget }) => {
      if (!relatedTarget) watch(target)
    }),
    // Not every browser tells of the focus that leaves with its element.
    listen(
      document,
      'keydown',
      ({ key }) => {
        if (['Escape', 'Enter', ' '].includes(key)) watch(focusedElement())
      },
      { capture: true },
    ),
  ]
  return () => {
    timers.forEach(clearTimeout)
    for (const end of ends) end()
  }
}

export const useFocusRecovery = (): void => useEffect(installFocusRecovery, [])
