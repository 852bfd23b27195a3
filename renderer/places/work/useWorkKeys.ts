/** Going through all work by single keys. */
import { type RefObject, useEffect } from 'react'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'
import { hasCommandModifier, pressedLetter } from '#renderer/shell/keyboard/keyTests.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'

/**
 * The marks by which rows are found in the page. Both kinds form one sequence, in document order.
 */
const row = '[data-work-open], [data-work-account-row]'

/** Answers whether there was a row to go to. */
function go(list: Element | null, to: (at: number, last: number) => number): boolean {
  // Read anew at each key, so rows that were sorted, added or folded away need no bookkeeping.
  const rows = [...(list?.querySelectorAll<HTMLElement>(row) ?? [])]
  const at = rows.indexOf(document.activeElement as HTMLElement)
  const next = rows[to(at, rows.length - 1)]
  // Past either end there is no such row, as `rows[-1]` and `rows[last + 1]` are undefined. The
  // answer is then false, and the key keeps its usual effect.
  if (!next || next === rows[at]) return false
  next.focus()
  next.scrollIntoView({ block: 'nearest' })
  return true
}

/** Where the focus goes from the row at `at`, which is -1 on none of them. */
const letters: Record<string, (at: number, last: number) => number> = {
  J: (at) => at + 1,
  // With no row focused, K starts from the bottom, while J turns -1 into 0 and starts from the
  // top.
  K: (at, last) => (at < 0 ? last : at - 1),
}
/**
 * Used only while a row itself has the focus, so that elsewhere these keys still scroll the page.
 */
const arrows: Record<string, (at: number, last: number) => number> = {
  ArrowDown: (at) => at + 1,
  ArrowUp: (at) => at - 1,
  Home: () => 0,
  End: (_, last) => last,
}

export function useWorkKeys(list: RefObject<HTMLElement | null>, search: RefObject<HTMLInputElement | null>): void {
  useEffect(
    () =>
      listen(window, 'keydown', (event) => {
        // A key that was already handled, belongs to an input method or comes with a command
        // modifier is left alone.
        if (event.defaultPrevented || isComposing(event) || hasCommandModifier(event)) return
        if (isEditableTarget(event.target) || isOverlayOpen()) return
        const isOnRow = event.target instanceof Element && event.target.matches(row)
        const step = letters[pressedLetter(event) ?? ''] ?? (isOnRow && arrows[event.key])
        if (event.key === '/' && search.current) {
          search.current.focus()
          search.current.select()
        } else if (!step || !go(list.current, step)) return
        // Reached only when the search or a row took the focus. For '/' this also keeps the slash
        // out of the field.
        event.preventDefault()
      }),
    [list, search],
  )
}
