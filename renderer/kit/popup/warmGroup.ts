/**
 * All tooltips of the page are one group: one is open at a time, and while the person goes from one to the next they
 * open at once.
 */
import type { GroupHook, PopupWiring } from './types.ts'

const WARM_MS = 400

type Close = (event?: Event | null) => void

let current: Close | null = null
let closedAt = Number.NEGATIVE_INFINITY

const isWarm = () => current !== null || performance.now() - closedAt < WARM_MS

function closeReason(event: Event | null | undefined): string {
  if (!event) return 'imperative'
  if (event.type.startsWith('focus')) return 'focus-out'
  return event.type.startsWith('pointer') ? 'trigger-hover' : 'outside-press'
}

export function popupWarmGroup({ store, control, onDestroy }: PopupWiring): GroupHook {
  let wasWarm = false
  const close: Close = (event) => void control.hide({ reason: closeReason(event), event })
  const closeOther: Close = (event) => {
    if (current !== close) current?.(event)
  }
  onDestroy(() => {
    if (current === close) current = null
  })

  return {
    delay: (ms) => (isWarm() ? 0 : ms),
    opening: closeOther,
    change(open) {
      if (open) {
        wasWarm = isWarm()
        closeOther()
        current = close
      } else if (current === close) {
        current = null
        closedAt = performance.now()
      }
    },
    instant: () => wasWarm,
    join() {
      if (store.get().open) current ??= close
    },
  }
}
