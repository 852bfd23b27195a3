/** What each kind of popup is made of. */
import { ANCHORED_PLACEMENT } from './anchoredPlacement.ts'
import { focusOpening } from './focusOpening.ts'
import { hoverOpening } from './hoverOpening.ts'
import { presentationChoice } from './presentation.ts'
import { nameFromTrigger, POPOVER_RESET_STYLES, popupDismissal, popupPayload } from './presetHooks.ts'
import { triggerPress } from './triggerPress.ts'
import type { PopupPreset } from './types.ts'
import { popupWarmGroup } from './warmGroup.ts'

/**
 * Named like the fields of PopupPreset, so that each preset below can spread them in by shorthand.
 * The presets share these very functions, and a piece that a preset doesn't list is simply absent
 * from it.
 */
const payload = popupPayload
const dismissal = popupDismissal
const presentation = presentationChoice
const placement = ANCHORED_PLACEMENT
const press = triggerPress
const hover = hoverOpening
const resetStyles = POPOVER_RESET_STYLES

export const POPOVER_POPUP_PRESET: PopupPreset = {
  behavior: 'popover',
  role: 'dialog',
  modal: false,
  ...{ payload, dismissal, placement, presentation, press, hover, resetStyles },
}

/**
 * The behavior 'dialog' makes presentationChoice take 'dialog' as the usual form. There is no
 * placement, as it isn't put beside an anchor.
 */
export const DIALOG_POPUP_PRESET: PopupPreset = {
  behavior: 'dialog',
  role: 'dialog',
  modal: true,
  ...{ payload, dismissal, presentation, press, resetStyles },
  triggerName: nameFromTrigger,
}

/**
 * Has no presentation, unlike the other dialog, so it brings no choice of a sheet. It doesn't set
 * modal either.
 */
export const ALERT_DIALOG_POPUP_PRESET: PopupPreset = {
  behavior: 'dialog',
  role: 'alertdialog',
  ...{ payload, dismissal, press, resetStyles },
  triggerName: nameFromTrigger,
}

export const MENU_POPUP_PRESET: PopupPreset = {
  behavior: 'menu',
  role: 'menu',
  ...{ payload, dismissal, placement, presentation },
}

/**
 * Carries no payload and no press or hover piece.
 */
export const SELECT_POPUP_PRESET: PopupPreset = {
  behavior: 'select',
  modal: 'pointer',
  ...{ dismissal, placement, presentation },
}

export const COMBOBOX_POPUP_PRESET: PopupPreset = {
  behavior: 'combobox',
  modal: false,
  ...{ dismissal, placement, presentation },
}

/**
 * Opens by hover and focus instead of a press, and has neither dismissal nor presentation.
 */
export const TOOLTIP_POPUP_PRESET: PopupPreset = {
  behavior: 'tooltip',
  role: 'tooltip',
  side: 'top',
  delay: 600,
  closeDelay: 0,
  focusDelay: 0,
  ...{ payload, placement, hover, resetStyles },
  focus: focusOpening,
  group: popupWarmGroup,
}
