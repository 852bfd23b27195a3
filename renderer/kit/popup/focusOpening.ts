/** Opens a tooltip for the keyboard's focus. */
import { isKeyboardFocusVisible } from '#renderer/kit/core/focus/modality.ts'
import { tabbablesIn } from '#renderer/kit/core/focus/tabbing.ts'
import { activeElementDeep } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import type { FocusHook, PopupWiring } from './types.ts'

export function focusOpening(wiring: PopupWiring): FocusHook {
  const { preset, store, options, control, triggerSlot } = wiring
  const isDisabled = () => options().disabled === true
  let stopOpening: Cleanup | undefined
  const clear = () => stopOpening?.()
  wiring.onDestroy(clear)

  return {
    clear,
    enter(trigger, payload, event) {
      // Focus that came without the keyboard opens nothing here.
      if (isDisabled() || !isKeyboardFocusVisible()) return
      // With a delay this runs later, so it asks again whether the popup and this trigger may open
      // and whether the focus is still inside the trigger. A trigger without an element opens
      // nothing.
      const open = () => {
        const el = wiring.element(triggerSlot, trigger)
        if (isDisabled() || wiring.triggerDisabled(trigger) || !el?.contains(activeElementDeep(el.ownerDocument)))
          return
        control.show({ by: 'keyboard', event, reason: 'trigger-focus', trigger, payload })
      }
      clear()
      // The first value that is set wins, and 0 counts as set: a `focusDelay` of 0 opens at once
      // even when `delay` is 600.
      const delay = preset.focusDelay ?? options().delay ?? preset.delay ?? 0
      if (delay > 0) stopOpening = afterTask(open, delay)
      else open()
    },
    leave(event) {
      clear()
      // What the pointer has opened is left for the pointer to close.
      if (!store.get().open || wiring.popup.opener() === 'hover') return
      const into = event.relatedTarget
      if (into instanceof Node && wiring.popup.element()?.contains(into)) return
      // The focus has already moved on, so the close must not bring it back.
      control.hide({ reason: 'focus-out', event, focus: false })
    },
    /** Tab goes on as if the popup weren't there, unless there is something in it to reach. */
    keydown(event) {
      const popup = wiring.popup.element()
      return event.key === 'Tab' && !(popup && tabbablesIn(popup).length)
    },
  }
}
