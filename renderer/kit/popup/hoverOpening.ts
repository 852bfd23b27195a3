/** Opens a popup for a resting pointer, and closes it when the pointer goes elsewhere: not when it goes to the popup. */
import { activeElementDeep, listen } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { hoverSafeArea } from './hoverArea.ts'
import type { GroupHook, HoverHook, PopupWiring } from './types.ts'

/**
 * All of these are asked when an event or a timer needs them, so elements and options may change
 * between two events.
 */
interface HoverIntentNeeds {
  trigger(): HTMLElement | null
  popup(): HTMLElement | null
  closesOnLeave(): boolean
  closeDelay(): number
  close(event: PointerEvent): void
}

export interface HoverIntent {
  /**
   * Without `open` it only calls off a close that is due; an opening that waits goes on waiting.
   */
  enter(event: PointerEvent, open?: () => void, delay?: number): void
  leave(event: PointerEvent): void
  clear(): void
}

/**
 * Keeps three things that can be called off: an opening that waits, a close that waits, and the
 * tracking of the pointer between trigger and popup. Leaving starts either the close or the
 * tracking, and entering ends both.
 */
export function hoverIntent({ trigger, popup, closesOnLeave, closeDelay, close }: HoverIntentNeeds): HoverIntent {
  let stopOpening: Cleanup | undefined
  let stopClosing: Cleanup | undefined
  let stopTracking: Cleanup | undefined

  function stay() {
    stopClosing?.()
    stopTracking?.()
  }

  // Calling `stay` first leaves one close timer at most, and ends the tracking so that further
  // moves outside don't start the delay again.
  function closeSoon(event: PointerEvent) {
    stay()
    stopClosing = afterTask(() => close(event), closeDelay())
  }

  return {
    enter(event, open, delay = 0) {
      if (event.pointerType === 'touch') return
      stay()
      if (!open) return
      stopOpening?.()
      if (delay > 0) stopOpening = afterTask(open, delay)
      else open()
    },
    leave(event) {
      if (event.pointerType === 'touch') return
      stopOpening?.()
      if (!closesOnLeave()) return
      const [from, to] = [trigger(), popup()]
      // The area is measured once, as the pointer leaves, and serves for all moves that follow.
      const isOnTheWay = from && to && hoverSafeArea(from.getBoundingClientRect(), to.getBoundingClientRect())
      if (!isOnTheWay?.(event.clientX, event.clientY)) {
        closeSoon(event)
        return
      }
      stopTracking?.()
      // In the gap neither element hears the pointer, so the document has to. The first move off
      // the way ends the tracking and starts the close.
      stopTracking = listen(to!.ownerDocument, 'pointermove', (move) => {
        if (!isOnTheWay(move.clientX, move.clientY)) closeSoon(move)
      })
    },
    clear() {
      stopOpening?.()
      stay()
    },
  }
}

export function hoverOpening(wiring: PopupWiring, group: GroupHook | undefined): HoverHook {
  const { preset, store, options, control } = wiring
  // A popup that opens by a press takes part in hovering only when `openOnHover` asks for it.
  const isEnabled = () => (!preset.press || options().openOnHover === true) && options().disabled !== true

  const intent = hoverIntent({
    trigger: wiring.triggerElement,
    popup: () => wiring.popup.element(),
    closesOnLeave: () => store.get().open && wiring.popup.opener() === 'hover',
    closeDelay: () => options().closeDelay ?? preset.closeDelay ?? 0,
    close(event) {
      const popup = wiring.popup.element()
      // Asked when the delay is over: someone whose focus is in the popup by then keeps it.
      if (popup?.contains(activeElementDeep(popup.ownerDocument))) return
      control.hide({ reason: 'trigger-hover', event, focus: false })
    },
  })
  wiring.onDestroy(intent.clear)

  const leave = (event: PointerEvent) => {
    if (isEnabled()) intent.leave(event)
  }

  return {
    leave,
    clear: intent.clear,
    enter(event, trigger, payload) {
      if (!isEnabled()) return
      if (trigger === undefined) {
        intent.enter(event)
        return
      }
      const open = () => {
        if (!isEnabled() || wiring.triggerDisabled(trigger)) return
        control.show({ by: 'hover', event, reason: 'trigger-hover', trigger, payload })
      }
      const state = store.get()
      // An open popup goes to another trigger at once, without the delay. On its own trigger there
      // is just the pending close to call off.
      if (state.open) {
        intent.enter(event)
        if (state.trigger !== trigger) open()
      } else {
        // With nothing set the pointer has to rest for 300 ms, unless the group answers with
        // another delay.
        const delay = options().delay ?? preset.delay ?? 300
        intent.enter(event, open, group?.delay(delay) ?? delay)
      }
    },
    leaveContent(event) {
      const into = event.relatedTarget
      if (into instanceof Node && wiring.triggerElement()?.contains(into)) return
      leave(event)
    },
  }
}
