/** A press on a trigger: opens, closes, keeps what the pointer has opened, or takes the popup over from another trigger. */
import { tabbablesIn } from '#renderer/kit/core/focus/tabbing.ts'
import { connectedParts } from '#renderer/kit/core/parts/attach.ts'
import { openerOfEvent } from '#renderer/kit/overlay/behaviors.ts'
import { disabledAttrs, popupTriggerAttrs } from '#renderer/kit/overlay/popupAttributes.ts'
import type { InitialFocus, PopupWiring, PressHook } from './types.ts'

/**
 * For `aria-haspopup`: menu and listbox stay as they are and a missing role stays missing. Any
 * other becomes "dialog", "alertdialog" too.
 */
const kindOfPopup = (role: string | undefined) => (role === 'menu' || role === 'listbox' || !role ? role : 'dialog')

export function triggerPress(wiring: PopupWiring): PressHook {
  const { store, triggerSlot } = wiring

  // Say the popup is open from a. A press on b hands it over with b's payload; a press on a closes
  // it, unless hovering had opened it: then it is shown again with the press as its opener, and
  // stays. An open popup without a trigger counts as the pressed one's own.
  const press: PressHook['press'] = (key, { disabled, payload }, event) => {
    if (disabled) return
    // Read at each press, so the hook can be made before the wiring has them.
    const { popup, control } = wiring
    const { open, trigger } = store.get()
    const by = openerOfEvent(event)
    const reason = 'trigger-press'
    if (!open) control.show({ event, by, reason, trigger: key, payload })
    else if (trigger !== null && trigger !== key) control.takeOver({ trigger: key, payload, reason, event })
    else if (popup.opener() === 'hover') control.show({ event, by })
    else control.hide({ reason, event })
  }

  return {
    press,

    keydown(event, el, key, props) {
      // A real button turns Enter and Space into a click by itself; taking them here too would
      // press twice.
      if (el.localName === 'button' || (event.key !== 'Enter' && event.key !== ' ')) return false
      // Space would otherwise scroll the page.
      event.preventDefault()
      press(key, props, event)
      return true
    },

    // Without an event nothing counts as inside, and neither does a disabled trigger.
    contains: (node, event) =>
      !!event && connectedParts(wiring, triggerSlot).some(({ el, props }) => !props.disabled && el.contains(node)),

    initialFocus: (popup, option = 'auto', preferred) => {
      // Null stands for no focus at all. In the other cases the popup itself steps in when nothing
      // is found.
      if (option === 'none') return null
      return resolveInitialFocus(popup, option, preferred) ?? popup
    },

    // Until a title is known, the trigger names the popup: "p1-trigger", then "p1-title".
    // `aria-modal` needs a dialog and exactly true; "trap-focus" doesn't set it.
    contentAttrs({ titled, described, modal, presentation }, id, role) {
      const isDialog = role === 'dialog' || role === 'alertdialog'
      return {
        ...(role ? { 'aria-labelledby': `${id}-${titled ? 'title' : 'trigger'}` } : {}),
        'aria-describedby': described ? `${id}-description` : null,
        'aria-modal': isDialog && modal === true ? 'true' : null,
        'data-presentation': wiring.presentation ? presentation : null,
      }
    },

    triggerAttrs: (state, id, key, props, role) => ({
      ...popupTriggerAttrs(state, id, kindOfPopup(role) ?? '', key),
      'aria-haspopup': kindOfPopup(role),
      type: 'button',
      ...disabledAttrs(props),
    }),
  }
}

function resolveInitialFocus(
  popup: HTMLElement,
  option: Exclude<InitialFocus, 'none'>,
  preferred: (() => HTMLElement | null | undefined) | undefined,
): HTMLElement | null | void {
  if (typeof option === 'function') return option()
  if (typeof option !== 'string') return option
  if (option === 'content') return popup
  // Any string other than the known words is taken as a selector within the popup.
  return option === 'auto' ? (preferred?.() ?? tabbablesIn(popup)[0]) : popup.querySelector<HTMLElement>(option)
}
