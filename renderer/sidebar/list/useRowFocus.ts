/** Rows move between sections, and leave. The focus goes with them, or to a neighbour. */
import { useLayoutEffect, useRef } from 'react'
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

/** `find` gets a row by its id, and with null what takes the focus once there are none. */
export function useRowFocus(
  shownIds: readonly string[],
  find: (id: string | null) => HTMLElement | null | undefined,
): RowFocus {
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
    giveFocus(find(next ?? null))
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
