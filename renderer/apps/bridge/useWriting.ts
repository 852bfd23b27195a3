import { useEffect, useRef } from 'react'
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'

/** Answers whether somebody writes in the application itself. Merely to have the focus in a field isn't writing yet. */
export function useWriting(): () => boolean {
  const pressed = useRef<EventTarget | null>(null)
  useEffect(() => {
    const ending = new AbortController()
    const how = { signal: ending.signal, capture: true }
    addEventListener('keydown', ({ target }) => void (pressed.current = target), how)
    addEventListener('focusout', () => void (pressed.current = null), how)
    return () => ending.abort()
  }, [])
  return () => pressed.current === document.activeElement && isEditableTarget(pressed.current)
}
