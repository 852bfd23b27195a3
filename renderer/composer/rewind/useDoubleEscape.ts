/*
 * Hears keydown on the window and calls act with the focused element when two plain Escapes come
 * within 600 ms. A ref keeps the time of the first press between renders, and the effect event
 * lets one lasting listener see the newest isHeard and act.
 */
import { useEffect, useEffectEvent, useRef } from 'react'
import { isComposing } from '#renderer/kit/core/page/dom.ts'

const mostBetweenMs = 600

/** Whoever is there closes something else with the key. */
const elsewhere = '[role="menu"], [role="dialog"], [data-rewind]'

function isIdle(focused: Element | null): focused is HTMLElement {
  if (!focused?.closest('[data-conversation]') || focused.closest(elsewhere)) return false
  // Blanks alone count as an empty field.
  return !(focused instanceof HTMLTextAreaElement && focused.value.trim())
}

/** Hears Escape that is pressed twice in the conversation when there is nothing to close, stop or leave. */
export function useDoubleEscape(isHeard: boolean, act: (focused: HTMLElement) => void): void {
  const first = useRef<number | null>(null)
  const hear = useEffectEvent((event: KeyboardEvent) => {
    const { key, altKey, metaKey, ctrlKey, shiftKey, timeStamp } = event
    if (key !== 'Escape' || altKey || metaKey || ctrlKey || shiftKey || isComposing(event)) return
    const before = first.current
    // Cleared before the checks, so an Escape that fails one, repeats from a held key or completes
    // a pair leaves nothing for the next to pair with.
    first.current = null
    if (!isHeard || event.defaultPrevented) return
    const focused = document.activeElement
    if (!isIdle(focused) || event.repeat) return
    if (before === null || timeStamp - before > mostBetweenMs) {
      first.current = timeStamp
      return
    }
    event.preventDefault()
    act(focused)
  })
  useEffect(() => {
    const listen = (event: KeyboardEvent) => hear(event)
    addEventListener('keydown', listen)
    return () => removeEventListener('keydown', listen)
  }, [])
}
