/** Pressing the trigger opens the list at once; going on to a row and letting go there chooses it. */
import { listen } from '#renderer/kit/core/page/dom.ts'
import type { PrimitiveStore } from '#renderer/kit/core/types.ts'
import { openerOfEvent } from '#renderer/kit/overlay/behaviors.ts'
import type { PopupControl } from '#renderer/kit/popup/types.ts'
import type { CollectionEngine } from '#renderer/kit/collection/engine.ts'
import type { SelectState } from './selectState.ts'

/** A shorter and nearer press is a click. */
const CLICK_MS = 200
const CLICK_PX = 4

interface PressNeeds {
  control: PopupControl
  listbox: CollectionEngine
  isDisabled(): boolean
  choose(key: string, event: Event): void
}

export function createSelectPress(
  store: PrimitiveStore<SelectState>,
  { control, listbox, isDisabled, choose }: PressNeeds,
) {
  /** The click of this press has nothing left to do. */
  let consumed = false

  function toggle(event: Event): boolean {
    const { open } = store.get()
    const reason = 'trigger-press'
    if (open) control.hide({ reason, event, focus: true })
    else control.show({ reason, event, by: openerOfEvent(event) })
    return open
  }

  function pointerPress(event: PointerEvent, trigger: HTMLElement) {
    if (event.button !== 0 || event.pointerType === 'touch' || isDisabled()) return
    const { pointerId, clientX, clientY, timeStamp } = event
    consumed = true
    const closed = toggle(event)

    const isMine = (other: PointerEvent) => other.pointerId === pointerId
    const stops = [
      listen(window, 'pointerup', (up) => {
        if (!isMine(up)) return
        finish()
        const target = up.target as Element
        const isInside = trigger.contains(target)
        if (!isInside) consumed = false
        const near = Math.hypot(up.clientX - clientX, up.clientY - clientY) <= CLICK_PX
        if (closed || isInside || (near && up.timeStamp - timeStamp < CLICK_MS)) return
        const row = target.closest('[role="option"]')
        const entry = row && listbox.entries().find(({ key }) => listbox.element(key) === row)
        if (entry) choose(entry.key, up)
      }),
      // The browser has taken the press for a drag of its own: neither pointerup nor click will follow.
      listen(window, 'pointercancel', (cancel) => {
        if (!isMine(cancel)) return
        finish()
        consumed = false
      }),
    ]
    const finish = () => {
      for (const stop of stops) stop()
    }
  }

  /** Answers whether the press has been dealt with already, once. */
  function consumePressClick(): boolean {
    const was = consumed
    consumed = false
    return was
  }

  return {
    pointerPress,
    consumePressClick,
    pressTrigger(event: MouseEvent) {
      if (!consumePressClick()) toggle(event)
    },
  }
}
