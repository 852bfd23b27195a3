/*
 * Listens for keys on the window while the component is mounted, and lets onBack decide what they
 * do. With a function there, Escape calls it and the letters are ignored; with null, the letters
 * move the focus among the children of the list.
 */
import { type RefObject, useEffect, useEffectEvent } from 'react'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { isTypingTarget } from '#renderer/kit/overlay/shortcuts.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'

/** J and K go from offer to offer; Escape leads back from the page about one. */
export function useBrowseKeys(list: RefObject<HTMLElement | null>, onBack: (() => void) | null): void {
  const hear = useEffectEvent((event: KeyboardEvent) => {
    const { key, target, metaKey, ctrlKey, altKey } = event
    if (event.defaultPrevented || isComposing(event) || metaKey || ctrlKey || altKey || isOverlayOpen()) return
    if (onBack) {
      if (key !== 'Escape') return
      event.preventDefault()
      return onBack()
    }
    const step = { j: 1, k: -1 }[key.toLowerCase()]
    if (!step || isTypingTarget(target)) return
    const rows = [...(list.current?.children ?? [])]
    if (rows.length === 0) return
    event.preventDefault()
    const at = rows.findIndex((row) => row.contains(document.activeElement))
    // With the focus outside the list, either key starts at the first row. At the ends it stays
    // put: in three rows, J on index 2 gives min(3, 2) = 2.
    const next = at < 0 ? 0 : Math.min(Math.max(at + step, 0), rows.length - 1)
    rows[next]!.scrollIntoView({ block: 'nearest' })
    rows[next]!.querySelector('button')?.focus({ preventScroll: true })
  })
  // Registered once; the effect event still sees the current onBack.
  useEffect(() => listen(window, 'keydown', hear), [])
}
