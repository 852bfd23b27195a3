/** An area with a menu of its own: for the second mouse button, the menu key, and a finger that stays. */
import { openStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import { containsComposed, eventTarget } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { PopupOpener, PrimitiveExtension, SlotBuilder } from '#renderer/kit/core/types.ts'
import { bindLongPress } from '#renderer/kit/popup/longPress.ts'
import { claimTrigger } from '#renderer/kit/popup/slots.ts'
import { flag, menuSelects } from './itemSlots.ts'
import { isSecondaryPress } from './menuPress.ts'
import { closeWithoutTrigger } from './triggerSlot.ts'
import type { MenuApi, MenuState } from './types.ts'

const slot: SlotBuilder<MenuState, MenuApi> = (given) => given

/** A press of the second button or of a finger. Whatever else asks for the menu is a key. */
function openerOf(event: MouseEvent): PopupOpener {
  const { pointerType } = event as PointerEvent
  if (pointerType === 'touch') return 'touch'
  return isSecondaryPress(event) || pointerType === 'pen' ? 'pointer' : 'keyboard'
}

const claimedTouches = new WeakSet<Event>()

/** Areas lie within each other. A finger means the innermost, which hears it first. */
function claimTouch(event: Event): boolean {
  if (claimedTouches.has(event)) return false
  claimedTouches.add(event)
  return true
}

export const MENU_CONTEXT_EXTENSION: PrimitiveExtension = {
  slots: {
    'context-trigger': slot({
      props: { id: 'id', disabled: 'boolean', payload: 'value' },
      selects: menuSelects,
      state: ({ open, trigger }, { key, props }) => ({ open: open && trigger === key, disabled: !!props.disabled }),
      attrs: ({ open, trigger }, { key, props }) => ({
        ...openStateAttrs(open && trigger === key),
        'data-disabled': flag(props.disabled),
      }),
      on: {
        contextmenu(event, { el, key, props, api }) {
          const target = eventTarget(event)
          // React also hands on what happens in popups that were opened from here.
          if (props.disabled || !containsComposed(el, target)) return
          event.preventDefault()
          const by = openerOf(event)
          const anchor = by === 'keyboard' ? (target as Element) : { x: event.clientX, y: event.clientY }
          api.internal.contextOpen(anchor, { event, by, key, payload: props.payload })
        },
      },
      bind(el, part) {
        const { api, store, key } = part
        const release = claimTrigger(store, key)
        const unbind = bindLongPress(el, {
          keys: [],
          disabled: () => !!part.props.disabled,
          onPress: ({ event, input }) => input === 'touch' && claimTouch(event),
          onHold({ event }) {
            const { clientX: x, clientY: y } = event as PointerEvent
            api.internal.contextOpen({ x, y }, { event, by: 'touch', key, payload: part.props.payload })
          },
        })
        return () => {
          release()
          unbind()
          afterTask(() => closeWithoutTrigger(part))
        }
      },
    }),
  },
}
