import { useEffect, useRef } from 'react'
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'

/**
 * Answers whether somebody writes in the application itself, or can do so in another frame than the one that asks. Merely to
 * have the focus in a field isn't writing yet; what is done in a frame nobody hears.
 */
export function useWriting(): (isInside: boolean) => boolean {
  const pressed = useRef<EventTarget | null>(null)
  useEffect(() => {
    const ending = new AbortController()
    const how = { signal: ending.signal, capture: true }
    addEventListener('keydown', ({ target }) => void (pressed.current = target), how)
    addEventListener('focusout', () => void (pressed.current = null), how)
    return () => ending.abort()
  }, [])
  return (isInside) => {
    const { activeElement: focused } = document
    if (focused instanceof HTMLIFrameElement) return !isInside
    return pressed.current === focused && isEditableTarget(focused)
  }
}
