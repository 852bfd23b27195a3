/*
 * Animates a block between nothing and its content height whenever open changes, but not on mount.
 * A change halfway measures the present height, stops the running animation and starts the next
 * from there. The ref stop holds the way to end the current animation, and is null while none
 * runs.
 */
import { type RefObject, useLayoutEffect, useRef } from 'react'
import { MOTION, prefersReducedMotion } from '#renderer/kit/styled/motion.ts'

/** Lets a block grow open and shrink shut. The style sheet says how high it is at rest: nothing when it is shut. */
export function useAnimatedHeight(element: RefObject<HTMLElement | null>, open: boolean): void {
  const mounted = useRef(false)
  const stop = useRef<(() => void) | null>(null)

  useLayoutEffect(() => {
    if (!mounted.current) {
      mounted.current = true
      return
    }
    const el = element.current
    // Measured before the stop below, since cancelling drops the animated height.
    const height = Math.max(0, Math.round(el?.getBoundingClientRect().height ?? 0))
    // Read first as well, because stopping sets the ref to null.
    const wasRunning = stop.current !== null
    stop.current?.()
    if (!el) return
    if (prefersReducedMotion() || !el.animate) {
      el.style.height = ''
      return
    }
    // With content of 100 px, opening from rest goes from 0 to 100, and shutting at 60 on the way
    // goes from 60 to 0. Shutting from rest may measure 0, as the style is already that of the
    // shut block, so the content height steps in.
    const from = open ? (wasRunning ? height : 0) : height || el.scrollHeight
    const to = open ? el.scrollHeight : 0
    if ((open ? to : from) <= 0) return
    stop.current = animate(el, from, to, () => {
      stop.current = null
    })
  }, [element, open])

  useLayoutEffect(
    () => () => {
      stop.current?.()
      // Refs outlive the cleanup that StrictMode runs on mount. Left true, the second run would
      // pass for a change and animate.
      mounted.current = false
    },
    [],
  )
}

function animate(el: HTMLElement, from: number, to: number, onEnd: () => void): () => void {
  const { overflow } = el.style
  const opacity = (height: number, opens: boolean) => (opens && height === 0 ? 0 : 1)
  el.style.overflow = 'hidden'
  const animation = el.animate(
    [
      { height: `${from}px`, opacity: opacity(from, to > 0) },
      { height: `${to}px`, opacity: to > 0 ? 1 : 0 },
    ],
    { duration: MOTION.settleMs, easing: MOTION.easePanel },
  )
  // The cancel event comes after stop has already ended this run. Unguarded, it would undo the
  // overflow of the next animation and clear its stop.
  let ended = false
  const end = () => {
    if (ended) return
    ended = true
    el.style.overflow = overflow
    onEnd()
  }
  animation.onfinish = animation.oncancel = end
  return () => {
    // Restores the overflow at once, so that a following animation does not remember "hidden" as
    // the block's own.
    end()
    animation.cancel()
  }
}
