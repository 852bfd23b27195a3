/** How each kind of popup behaves. The controller reads this table; a component may give single values of its own. */
import { modalityOfEvent } from '#renderer/kit/core/focus/modality.ts'
import type { ModalMode, PopupBehavior, PopupKind, PopupOpener } from '#renderer/kit/core/types.ts'

/**
 * Settles how a popup reacts to Tab, blur and presses outside, in three layers: these defaults,
 * the table by kind, then a component's own options. Some values are functions of the modal mode,
 * so they stay open until `parseModalMode` has given one. Apart from that, `openerOfEvent` derives
 * from an event who opened a popup.
 */
export const DEFAULT_POPUP_BEHAVIOR: PopupBehavior = {
  tab: 'close',
  blur: 'always',
  outsidePress: 'pointerdown',
  shield: false,
  keepTrigger: true,
  focusOnMount: false,
  dismissOnFocusLoss: true,
  closeWatcher: false,
  blocking: false,
  movesFocus: true,
}

const trapOrFlow = ({ trapFocus }: ModalMode) => (trapFocus ? 'trap' : 'flow')

/**
 * Holds only what departs from the defaults.
 */
export const POPUP_BEHAVIORS: Record<PopupKind, Partial<PopupBehavior>> = {
  menu: {},
  select: {},
  combobox: { tab: 'native' },
  popover: { tab: trapOrFlow, blur: 'iframe' },
  dialog: {
    tab: trapOrFlow,
    blur: 'never',
    outsidePress: 'click',
    shield: true,
    keepTrigger: false,
    focusOnMount: true,
    dismissOnFocusLoss: false,
    closeWatcher: true,
    blocking: ({ inertAndLock }) => inertAndLock,
  },
  tooltip: { tab: 'native', movesFocus: false },
  hoverCard: { tab: 'flow' },
  navigationMenu: { tab: 'flow', blur: 'never' },
}

export function resolvePopupBehavior(kind: PopupKind, options: Partial<PopupBehavior> = {}): PopupBehavior {
  const behavior: Record<string, unknown> = { ...DEFAULT_POPUP_BEHAVIOR, ...POPUP_BEHAVIORS[kind] }
  // Null and undefined fall back, but false counts: `{ shield: false }` takes the shield from a
  // dialog. Names without a default are ignored.
  for (const name in behavior) behavior[name] = options[name as keyof PopupBehavior] ?? behavior[name]
  return behavior as object as PopupBehavior
}

/**
 * True sets all three, 'trap-focus' only the second; false or undefined sets none.
 */
export const parseModalMode = (modal: unknown): ModalMode => ({
  consumeOutsidePress: modal === true || modal === 'pointer',
  trapFocus: modal === true || modal === 'trap-focus',
  inertAndLock: modal === true,
})

/** Who opens decides where the focus goes: a finger must not raise the keyboard. */
export function openerOfEvent(event?: Event | null): PopupOpener {
  if (!event) return 'imperative'
  const modality = modalityOfEvent(event)
  if (modality === 'mouse' || modality === 'pen') return 'pointer'
  if (modality === 'touch') return 'touch'
  // What is left over counts as the keyboard.
  return modality === 'programmatic' ? 'imperative' : 'keyboard'
}
