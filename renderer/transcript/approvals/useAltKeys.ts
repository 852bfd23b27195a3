import { type RefObject, useEffect, useEffectEvent } from 'react'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { choiceOfAltKey, type KeyedChoice } from './choices.ts'

/** In these, Alt and a digit types a sign or means something of their own. */
const keepsKeys = [
  'input, textarea, select, [contenteditable]:not([contenteditable="false"])',
  'dialog, [role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]',
  '[data-pane="terminal"], .xterm, .monaco-editor, .monaco-diff-editor, [data-takes-keys]',
].join(', ')

function isElsewhere(target: EventTarget | null, band: Element): boolean {
  const surface = target instanceof Element ? target.closest(keepsKeys) : null
  // The band's own menu lies outside of it, and names these very keys.
  return surface !== null && !band.contains(surface) && !surface.matches('[role="menu"]:has([data-scope])')
}

/** Alt with 1, 2 or 3 answers the band from wherever the person isn't typing, as long as they can see it. */
export function useAltKeys(band: RefObject<HTMLElement | null>, choose: (choice: KeyedChoice) => void): void {
  const hear = useEffectEvent((event: KeyboardEvent) => {
    const choice = choiceOfAltKey(event)
    const element = band.current
    if (!choice || !element || element.closest('[inert]')) return
    if (element.querySelector('[data-approval-more][aria-expanded="true"]')) return
    if (isElsewhere(event.target, element) || isElsewhere(document.activeElement, element)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    choose(choice)
  })
  useEffect(() => listen(window, 'keydown', hear, true), [])
}
