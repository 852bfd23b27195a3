/** Which toasts show, and where in their stack. Rules that know no elements. */
import type { SwipeDirection } from '#renderer/kit/overlay/swipe.ts'
import type { ToastRecord } from './toaster.ts'

export interface ToastItem {
  readonly toast: ToastRecord
  readonly index: number
  /** On its way out. */
  readonly leaving: boolean
}

/** The newest ones. What shows and isn't among them any more leaves. */
export function shownItems(
  toasts: readonly ToastRecord[],
  maxVisible: number,
  present: readonly ToastItem[],
): readonly ToastItem[] {
  const visible = toasts.slice(0, Math.max(0, maxVisible))
  const ids = new Set(visible.map(({ id }) => id))
  const leaving = present.filter(({ toast }) => !ids.has(toast.id))
  const staying = visible.map((toast, index): ToastItem => {
    const before = present.find((item) => item.toast === toast && item.index === index && !item.leaving)
    return before ?? { toast, index, leaving: false }
  })
  return [...staying, ...leaving.map((item) => (item.leaving ? item : { ...item, leaving: true }))].sort(
    (a, b) => b.toast.order - a.toast.order,
  )
}

interface StackPlace {
  id: string
  index: number
  /** What the newer ones take, in px. */
  offset: number
}

export interface StackLayout {
  places: readonly StackPlace[]
  total: number
  /** The height of the first one; nothing while it isn't known. */
  front: number | undefined
}

export function stackLayout(items: readonly ToastItem[], heights: ReadonlyMap<string, number>): StackLayout {
  const places: StackPlace[] = []
  let total = 0
  for (const { toast, leaving } of items) {
    if (leaving) continue
    places.push({ id: toast.id, index: places.length, offset: total })
    total += heights.get(toast.id) ?? 0
  }
  return { places, total, front: places[0] ? heights.get(places[0].id) : 0 }
}

/** Towards the edges at which the toasts stand. */
export function swipeDirectionsFor(side: string, align: string, rtl: boolean): readonly SwipeDirection[] {
  const vertical: SwipeDirection = side === 'top' ? 'up' : 'down'
  if (align === 'center') return [vertical]
  return [vertical, (align === 'end') === rtl ? 'left' : 'right']
}
