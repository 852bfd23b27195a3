/** What opens a menu: a button beside it, or an entry of the menu around it. */
import { normalizeChord } from '#renderer/kit/core/page/chords.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { onPartProps } from '#renderer/kit/core/parts/registry.ts'
import type { Attributes, Cleanup, PartRecord, SlotBuilder } from '#renderer/kit/core/types.ts'
import { disabledAttrs, popupTriggerAttrs } from '#renderer/kit/overlay/popupAttributes.ts'
import { textLabel } from '#renderer/kit/overlay/typeahead.ts'
import { bindShortcut } from '#renderer/kit/popup/partShortcuts.ts'
import { claimTrigger, popupShortcutPress } from '#renderer/kit/popup/slots.ts'
import type { TriggerProps } from '#renderer/kit/popup/types.ts'
import { bindItemShortcuts } from './itemShortcuts.ts'
import { flag, menuSelects } from './itemSlots.ts'
import type { MenuApi, MenuState } from './types.ts'

/**
 * Makes an element the trigger of a menu, in two ways that split on `api.parentMenu`: a button
 * that opens a menu of its own, or an entry that opens a submenu. `bind` claims the key and
 * shortcuts for a button, but registers an entry with the menu around it. A button hands its
 * presses and keys to the menu's internal methods, while an entry shows and hides its submenu
 * itself. Several buttons can share one menu; the key in the store tells which of them is in use.
 */
type TriggerPart = PartRecord<MenuState, MenuApi, TriggerProps>

function bindButton(el: HTMLElement, part: TriggerPart): Cleanup {
  const { api, store, key } = part
  const stops = [
    claimTrigger(store, key),
    bindShortcut(
      () => part.props.shortcut,
      (event) => popupShortcutPress(api.internal, key, event),
      { layer: el },
      (listener) => onPartProps(part, listener),
    ),
    bindItemShortcuts(store, el, api.runAction),
  ]
  // The check is put off: `closeWithoutTrigger` looks for the element afresh, so a trigger that is
  // back by then keeps its menu open.
  return () => {
    for (const stop of stops) stop()
    afterTask(() => closeWithoutTrigger(part))
  }
}

/** The page may have taken the row away that the menu belongs to. */
export function closeWithoutTrigger({ api, store, key }: TriggerPart): void {
  const { open, trigger } = store.get()
  // With the menu opened from "a", the removal of "b" closes nothing.
  if (open && trigger === key && api.popupElement() && !api.triggerElement()) api.hide({ reason: 'imperative' })
}

function bindEntry(el: HTMLElement, part: TriggerPart): Cleanup {
  const { api } = part
  // Asked at each use, since props may change while the entry stays registered.
  const disabled = () => !!part.props.disabled || el.getAttribute('aria-disabled') === 'true'
  // `bind` comes here only with a parent menu, which is what the `!` relies on.
  return api.parentMenu!.internal.register({
    ...{ key: el.id, kind: 'submenu', el, disabled },
    label: () => textLabel(el),
    activate: (event) => api.show({ event, reason: 'trigger-press', focus: 'first' }),
    openSubmenu: (focus, reason, event) =>
      api.show({ event, reason, focus, ...(reason === 'trigger-hover' ? { by: 'hover' } : {}) }),
  })
}

const entryTriggerAttrs = (state: MenuState, id: string, { disabled }: TriggerProps): Attributes => ({
  ...popupTriggerAttrs({ ...state, trigger: null }, id, 'menu'),
  tabindex: '-1',
  'aria-disabled': disabled ? 'true' : null,
  'data-disabled': flag(disabled),
})

export const menuTriggerSlot = (slot: SlotBuilder<MenuState, MenuApi>) =>
  slot({
    props: { id: 'id', disabled: 'boolean', focusableWhenDisabled: 'boolean', payload: 'value', shortcut: 'string' },
    role: (_, { api }) => (api.parentMenu ? 'menuitem' : undefined),
    roles: ['menuitem'],
    focus: 'roving',
    selects: menuSelects,
    // With "a" in the store, button "b" reads as closed though the menu is open. An entry skips
    // the comparison.
    state: ({ open, trigger }, { key, props, api }) => ({
      open: open && (!!api.parentMenu || trigger === null || trigger === key),
      disabled: !!props.disabled,
    }),
    attrs: (state, { id, key, props, api }) =>
      api.parentMenu
        ? entryTriggerAttrs(state, id, props)
        : {
            ...popupTriggerAttrs(state, id, 'menu', key),
            type: 'button',
            ...disabledAttrs(props),
            'aria-keyshortcuts': props.shortcut ? normalizeChord(props.shortcut, state.apple) : null,
          },
    on: {
      // A mouse opens the menu on the press already, and `pointerPress` marks the click that
      // follows as used, or `press` would close it again. Touch is left to its click.
      pointerdown(event, { el, key, props, api }) {
        const isPress = event.button === 0 && event.pointerType !== 'touch'
        if (isPress && !props.disabled && !api.parentMenu) api.internal.pointerPress(el, event, key, props.payload)
      },
      pointermove: (event, { el, api }) => api.parentMenu?.internal.hoverItem(el, event),
      pointerleave: (event, { api }) => api.parentMenu?.internal.leaveTrigger(event, api),
      keydown(event, { el, key, props, api }) {
        if (!api.parentMenu) api.internal.triggerKeydown(el, key, props, event)
      },
    },
    // A click made by the keyboard has a `detail` of 0 and moves the focus to the first item; a
    // mouse click has 1 or more and leaves it where it was.
    press({ key, props, api }, event) {
      if (!api.parentMenu) api.internal.triggerPress(key, props, event)
      else if (props.disabled) return
      else if (!api.isOpen()) api.show({ event, reason: 'trigger-press', focus: event.detail ? 'none' : 'first' })
      // In a sheet it stands above its submenu, and leads back.
      else if (api.presentation() === 'sheet' && api.internal.popup.opener() !== 'hover') {
        api.hide({ event, reason: 'trigger-press', focus: true })
      }
    },
    bind: (el, part) => (part.api.parentMenu ? bindEntry(el, part) : bindButton(el, part)),
  })
