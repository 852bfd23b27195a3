/**
 * What runs in a frame can reach for the focus: for some seconds after a press in there, and at any time in browsers that
 * don't know the frame's policy. From somebody who writes in this page it gets it by their own hand alone.
 */
import { type RefObject, useEffect, useEffectEvent } from 'react'
import { readAssistiveTech } from '#renderer/foundation/kept/appearance.ts'
import { isTypingTarget } from '#renderer/kit/overlay/shortcuts.ts'

/** So soon after a key nobody has pressed the mouse. */
const typingMs = 500
/** So long the browser says that somebody has pressed something, in this page or in a frame of it. */
const activeMs = 5000
/** A hand that rests moves less. */
const wayPx = 8

const waysIn: ReadonlySet<string> = new Set(['Tab', 'F6'])

/** Whoever hears of each refusal by `onReach` has the focus kept also from buttons, links and the like. */
export function useTypingKept(frame: RefObject<HTMLIFrameElement | null>, onReach?: () => void): void {
  const isGuarded = onReach !== undefined
  const tell = useEffectEvent(() => onReach?.())
  useEffect(() => {
    const ending = new AbortController()
    const { signal } = ending
    const hand = followHand(signal)
    /** Who has the focus in this page, or would have it if the window were in front. */
    let owner = focusIn(document)
    function onLeave() {
      // The page tells only afterwards where the focus went.
      setTimeout(() => {
        if (document.activeElement === document.body) owner = null
      })
    }
    /** The window tells this also when it is behind others, and nothing else then. */
    function onBlur() {
      const mayEnter = hand()
      setTimeout(() => {
        const { current: view } = frame
        if (signal.aborted || !view || document.activeElement !== view) return
        if (!isGuarded && !isTypingTarget(owner)) return
        // No hand reaches into a window that is behind others.
        if (document.hasFocus() && mayEnter(view, owner)) return
        if (owner?.isConnected) owner.focus({ preventScroll: true })
        else view.blur()
        tell()
      })
    }
    addEventListener('focusin', () => void (owner = focusIn(document)), { signal, capture: true })
    addEventListener('focusout', onLeave, { signal, capture: true })
    addEventListener('blur', onBlur, { signal })
    return () => ending.abort()
  }, [frame, isGuarded])
}

function focusIn({ activeElement: focused, body }: Document): HTMLElement | null {
  const isElsewhere = focused === body || focused instanceof HTMLIFrameElement
  return focused instanceof HTMLElement && !isElsewhere ? focused : null
}

/** Asked at any moment, it answers whether the person themselves can have gone into a frame then. */
function followHand(signal: AbortSignal) {
  let key = ''
  let typedAt = Number.NEGATIVE_INFINITY
  let pressedAt = Number.NEGATIVE_INFINITY
  let pointer = { x: 0, y: 0 }
  let pressedFrom = pointer
  const note = ({ clientX: x, clientY: y }: PointerEvent) => {
    pointer = { x, y }
  }
  function press() {
    pressedAt = performance.now()
    pressedFrom = pointer
  }
  function onKey(event: KeyboardEvent) {
    key = event.key
    typedAt = performance.now()
    press()
  }
  function onPress(event: PointerEvent) {
    note(event)
    press()
  }
  const how = { signal, capture: true, passive: true }
  addEventListener('keydown', onKey, how)
  addEventListener('pointerdown', onPress, how)
  addEventListener('pointermove', note, how)

  return () => {
    const now = performance.now()
    const isTyping = now - typedAt < typingMs
    const isLongAgo = now - pressedAt > activeMs
    const hasMoved = Math.hypot(pointer.x - pressedFrom.x, pointer.y - pressedFrom.y) > wayPx
    return (view: HTMLElement, owner: EventTarget | null) => {
      if (isTyping) return waysIn.has(key)
      // A program that reads the screen goes there without keys or mouse, and a finger comes from nowhere.
      if (view.matches(':hover') || readAssistiveTech() || matchMedia('(any-pointer: coarse)').matches) return true
      // Not every browser tells that the pointer is above a frame. Whoever has just gone into a field means to write, unless
      // the hand has left from there.
      return navigator.userActivation.isActive && (hasMoved || isLongAgo || !isTypingTarget(owner))
    }
  }
}
