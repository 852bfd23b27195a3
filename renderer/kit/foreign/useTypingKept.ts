/** What runs in a frame can reach for the focus at any time. From somebody who writes it gets it by their own hand alone. */
import { type RefObject, useEffect } from 'react'
import { isTypingTarget } from '#renderer/kit/overlay/shortcuts.ts'

/** So soon after a key nobody has pressed the mouse. */
const typingMs = 500

const waysIn: ReadonlySet<string> = new Set(['Tab', 'F6'])

export function useTypingKept(frame: RefObject<HTMLIFrameElement | null>): void {
  useEffect(() => {
    const ending = new AbortController()
    const { signal } = ending
    let key = ''
    let pressedAt = -typingMs
    function onKey(event: KeyboardEvent) {
      key = event.key
      pressedAt = performance.now()
    }
    function onLeave({ target }: FocusEvent) {
      if (!isTypingTarget(target)) return
      const isTyping = performance.now() - pressedAt < typingMs
      // The page tells only afterwards where the focus went.
      setTimeout(() => {
        const { current: view } = frame
        if (signal.aborted || !view || document.activeElement !== view) return
        const isMeant = isTyping ? waysIn.has(key) : view.matches(':hover')
        if (!isMeant) (target as HTMLElement).focus({ preventScroll: true })
      })
    }
    addEventListener('keydown', onKey, { signal, capture: true })
    addEventListener('focusout', onLeave, { signal, capture: true })
    return () => ending.abort()
  }, [frame])
}
