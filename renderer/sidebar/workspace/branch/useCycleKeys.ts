/*
 * Lets Alt with a bracket key move between the conversations of the worktrees. One listener on the
 * window turns a key press into a step, gives way to text fields and open layers, and then opens
 * the target that many places on, wrapping at both ends.
 */
import { useEffect, useEffectEvent } from 'react'
import type { WorktreeSessionTarget } from './worktreeRows.ts'

const writing = 'input, textarea, select, [contenteditable]:not([contenteditable="false"]), .xterm, .cm-editor'
const layers = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"][data-open]'

/** Which way the brackets lead, wherever they are on the keyboard. */
function stepOf({ code, key, altKey, metaKey, ctrlKey, shiftKey, isComposing, ...event }: KeyboardEvent): -1 | 0 | 1 {
  if (!altKey || metaKey || ctrlKey || shiftKey || isComposing || event.keyCode === 229) return 0
  // The position of the key counts before its character, so a layout that types something else
  // there works too. Any other key yields undefined and no step.
  const bracket = code ? { BracketLeft: '[', BracketRight: ']' }[code] : key
  return bracket === '[' ? -1 : bracket === ']' ? 1 : 0
}

/** Alt with a bracket goes to the conversation of the next worktree, or of the one before. */
export function useWorktreeCycleKeys(targets: readonly WorktreeSessionTarget[], open: (id: string) => void): void {
  const hear = useEffectEvent((event: KeyboardEvent) => {
    const step = event.defaultPrevented || event.getModifierState('AltGraph') ? 0 : stepOf(event)
    if (step === 0) return
    const places = [event.target, document.activeElement]
    if (places.some((place) => place instanceof Element && place.closest(writing))) return
    if (document.querySelector(layers)) return
    const at = Math.max(
      0,
      targets.findIndex(({ active }) => active),
    )
    // With three targets, a step back from 0 gives at(-1), the last; a step on from 2 gives 3 % 3,
    // the first.
    const next = targets.at((at + step) % targets.length)
    if (!next || next.active) return
    event.preventDefault()
    open(next.sessionId)
  })
  // The effect depends on this flag alone; useEffectEvent lets the listener see the latest targets
  // without being attached anew.
  const hasWay = targets.length >= 2
  useEffect(() => {
    if (!hasWay) return
    const listen = (event: KeyboardEvent) => hear(event)
    addEventListener('keydown', listen)
    return () => removeEventListener('keydown', listen)
  }, [hasWay])
}
