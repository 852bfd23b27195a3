/** The attributes that all popups and their triggers share. */
import { openStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import type { Attributes } from '#renderer/kit/core/types.ts'

interface PopupState {
  open: boolean
  mounted: boolean
  /** The key of the trigger that has opened it. */
  trigger?: string | null
}

/** A popup may have several triggers: only the one that opened it says so. */
export function popupTriggerAttrs(state: PopupState, id: string, haspopup: string, key = ''): Attributes {
  const isCurrent = (state.trigger ?? null) === null || state.trigger === key
  const expanded = state.open && isCurrent
  return {
    id: isCurrent ? `${id}-trigger` : null,
    'aria-haspopup': haspopup,
    'aria-expanded': String(expanded),
    'aria-controls': isCurrent && state.mounted ? `${id}-content` : null,
    ...openStateAttrs(expanded),
  }
}

export const popupContentAttrs = ({ open, mounted }: PopupState, id: string): Attributes => ({
  id: `${id}-content`,
  tabindex: '-1',
  hidden: mounted ? null : '',
  ...openStateAttrs(open),
})

interface Disabled {
  disabled?: boolean
  focusableWhenDisabled?: boolean
}

export const disabledAttrs = ({ disabled, focusableWhenDisabled }: Disabled): Attributes => ({
  disabled: disabled && !focusableWhenDisabled ? '' : null,
  'aria-disabled': disabled && focusableWhenDisabled ? 'true' : null,
  'data-disabled': disabled ? '' : null,
})

/** Whether an event belongs to this element and not to another of its kind inside: React's events pass from one to the
 * other. */
export function isOwnSlotEvent(el: Element, event: Event, selector = `[data-slot="${el.getAttribute('data-slot')}"]`) {
  return event.target instanceof Element && event.target.closest(selector) === el
}
