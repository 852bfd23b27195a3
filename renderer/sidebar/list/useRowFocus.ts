/** Rows move between sections, and leave. The focus goes with them, or to a neighbour. */
import { type RefObject, useLayoutEffect, useRef } from 'react'
import { all, focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'

export const findRow = (id: string): HTMLElement | undefined =>
  all('[data-sessions] [data-row-id]').find(({ dataset }) => dataset.rowId === id)

/** Once what stood for the row is gone, unless the person has put the focus somewhere themselves. */
export function refocusRow(id: string): void {
  requestAnimationFrame(() => {
    if (!focusedElement()) giveFocus(findRow(id))
  })
}

/** Rows tell when the focus is on them, or in what they have opened. */
export interface RowFocus {
  entered(id: string, item: HTMLElement): void
  left(): void
}

export function useRowFocus(list: RefObject<HTMLElement | null>, shownIds: readonly string[]): RowFocus {
  const focused = useRef<{ id: string; item: HTMLElement } | null>(null)
  const shownBefore = useRef(shownIds)

  useLayoutEffect(() => {
    const before = shownBefore.current
    shownBefore.current = shownIds
    const lost = focused.current
    if (!lost || lost.item.isConnected) return
    focused.current = null
    if (focusedElement()) return
    const at = before.indexOf(lost.id)
    const next = [lost.id, ...before.slice(at + 1), ...before.slice(0, at).reverse()].find((id) =>
      shownIds.includes(id),
    )
    const newSession = list.current?.closest('[data-sidebar]')?.querySelector<HTMLElement>('[data-nav="new-session"]')
    giveFocus(next ? findRow(next) : newSession)
  })

  return useRef<RowFocus>({
    entered(id, item) {
      focused.current = { id, item }
    },
    left() {
      focused.current = null
    },
  }).current
}
