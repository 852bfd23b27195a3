/*
 * Describes a dialog as options, a starting state and a table of slots, and leaves the behaviour
 * to its controller. Each slot computes its attributes from the shared DialogState, while presses
 * and key events go the other way, through api.internal, to the controller that changes the store.
 * defineDialog ties this to one name, an alert flag and an extension that may add rules and slots.
 * The plain dialog at the end is one such kind: it adds a viewport and keeps hold of its sheet, to
 * nudge it.
 */
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { openStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import { trackKeyboardInset } from '#renderer/kit/core/page/keyboardInset.ts'
import type { Kind, PrimitiveStore, SlotBuilder, SlotTable } from '#renderer/kit/core/types.ts'
import { isOwnSlotEvent } from '#renderer/kit/overlay/popupAttributes.ts'
import { initialPopupState, parseDialogModalOption } from '#renderer/kit/popup/popupState.ts'
import { DIALOG_POPUP_PRESET } from '#renderer/kit/popup/presets.ts'
import {
  popupContentSlot,
  popupDescriptionSlot,
  popupShortcutTriggerSlot,
  popupTitleSlot,
  popupViewportSlot,
  shortcutSlot,
} from '#renderer/kit/popup/slots.ts'
import type { PopupApi } from '#renderer/kit/popup/types.ts'
import type { SheetController } from '#renderer/kit/sheet/sheetController.ts'
import {
  DialogController,
  type DialogOptions,
  type DialogRules,
  type DialogState,
  type DialogWiring,
} from './dialogController.ts'

type DialogApi = PopupApi<DialogWiring>
type DialogSlotBuilder = SlotBuilder<DialogState, DialogApi>

/**
 * A content whose data-slot isn't in this list doesn't match, so another kind of dialog has to be
 * added here for its key events to be told apart.
 */
export const DIALOG_CONTENT_SELECTOR =
  '[data-slot="dialog-content"], [data-slot="alert-dialog-content"], [data-slot="drawer-content"]'

/**
 * An empty string sets the bare attribute and null leaves it out. The middle one of three stacked
 * dialogs has both: it is nested, and its stack is 1.
 */
const stackAttrs = ({ nested, stack }: DialogState) => ({
  'data-nested': nested ? '' : null,
  'data-nested-open': stack > 0 ? '' : null,
})

/** The parts that all kinds of dialog have. */
export function dialogSlots(slot: DialogSlotBuilder) {
  const trigger = popupShortcutTriggerSlot(slot)
  const content = popupContentSlot(slot)
  return {
    trigger: slot({
      ...trigger,
      // Replaces the attrs spread in from the popup's trigger, so these are called by hand. The
      // null has to come last to win over their aria-expanded, and only a modal of exactly true
      // brings it.
      attrs: (state, part) => ({
        ...trigger.attrs!(state, part),
        // Behind a modal dialog nobody can hear that it is open.
        ...(state.modal === true ? { 'aria-expanded': null } : {}),
      }),
    }),

    backdrop: slot({
      role: 'presentation',
      state: ({ open, nested, stack }) => ({ open, nested, nestedOpen: stack > 0 }),
      // keepMounted is a prop of the content, not of the backdrop: one setting keeps both in the
      // page. A backdrop kept that way gets hidden while the dialog isn't mounted.
      present: ({ mounted }, { api }) => mounted || !!api.internal.contentProps().keepMounted,
      attrs: (state) => ({
        hidden: state.mounted ? null : '',
        ...openStateAttrs(state.open),
        ...stackAttrs(state),
      }),
      bind(el, { api }) {
        api.internal.preset.resetStyles?.bind(el)
        return api.internal.popup.backdrop(el)
      },
    }),

    content: slot({
      ...content,
      props: { container: 'value', initialFocus: 'value', finalFocus: 'value', keepMounted: 'boolean' },
      state: ({ open, modal, nested, stack, payload, pending, presentation }) => ({
        ...{ open, modal, nested, stack, payload, pending, presentation },
        nestedOpen: stack > 0,
      }),
      attrs: (state, part) => ({
        ...content.attrs!(state, part),
        ...stackAttrs(state),
        style: `--dialog-stack: ${state.stack}`,
      }),
      on: {
        // A nested dialog is rendered within the content of the outer one. Without this check one
        // Escape could be handled by both.
        keydown(event, { el, api }) {
          if (isOwnSlotEvent(el, event, DIALOG_CONTENT_SELECTOR)) api.internal.popup.keydown(event)
        },
      },
      // This bind replaces the popup's own, so it has to call it. The cleanup goes in reverse:
      // first the inset tracking stops, then the popup lets go of the element.
      bind(el, part) {
        const unbind = content.bind!(el, part)
        const stopInset = trackKeyboardInset(el)
        return () => {
          stopInset()
          unbind?.()
        }
      },
    }),

    title: popupTitleSlot(slot),
    description: popupDescriptionSlot(slot),

    close: slot({
      props: { id: 'id', value: 'string', action: 'action' },
      // pending names the single button at work, while errors holds a reason for each key, so
      // several buttons can show a failure but only one can be busy.
      state: ({ pending, errors }, { key }) => ({ pending: pending === key, error: errors[key] }),
      attrs({ pending }, { key }) {
        // aria-disabled doesn't block the press by itself: closePress in the controller ignores it
        // while a button is pending.
        const busy = pending === key ? 'true' : null
        return { type: 'button', 'data-pending': busy && '', 'aria-busy': busy, 'aria-disabled': busy }
      },
      press: ({ key, props, api }, event) => api.internal.closePress(key, props, event),
    }),

    shortcut: shortcutSlot(slot, (_, { api }, el) => el && api.internal.shortcutOf(el)),
  }
}

/**
 * rules runs when the controller is made, so what it keeps in a closure belongs to one dialog. An
 * extra slot named like a common one replaces it.
 */
interface DialogExtension<Extra extends SlotTable> {
  rules?(store: PrimitiveStore<DialogState>, options: () => DialogOptions): DialogRules
  slots?(slot: DialogSlotBuilder): Extra
}

/** `alert`: asks something that must be answered. A press beside it doesn't close it. */
export function defineDialog<Extra extends SlotTable = Record<never, never>>(
  name: string,
  alert: boolean,
  extraOptions: Record<string, Kind> = {},
  extension: DialogExtension<Extra> = {},
) {
  return definePrimitive({
    name,
    options: {
      open: 'boolean',
      defaultOpen: 'boolean',
      onOpenChange: 'callback',
      onOpenChangeComplete: 'callback',
      onPayloadChange: 'callback',
      modal: parseDialogModalOption,
      closeOnOutsidePress: 'boolean',
      dismissible: 'boolean',
      onDismissAttempt: 'callback',
      persistentElements: 'value',
      pendingAnnouncement: 'string',
      container: 'value',
      controller: 'value',
      presentation: 'string',
      ...extraOptions,
    },
    state: (options: DialogOptions): DialogState => ({
      ...initialPopupState(options),
      modal: true,
      presentation: 'dialog',
      nested: false,
      stack: 0,
      pending: null,
      errors: {},
      apple: false,
    }),
    // An undefined open writes nothing, so a dialog that the page doesn't control keeps its own
    // state. False is written, and closes it.
    sync: ({ open }) => (open === undefined ? {} : { open }),
    // Without rules the controller falls back to the preset of an alert dialog.
    api: (ctx) => DialogController(ctx, alert, extension.rules?.(ctx.store, ctx.options)),
    slots: (slot) => ({ ...dialogSlots(slot), ...(extension.slots?.(slot) as Extra) }),
    agent: { actions: ['setOpen'] },
  })
}

export const dialog = defineDialog(
  'dialog',
  false,
  {},
  {
    rules() {
      // Stays null until onSheet hands over a controller, and until then a refusal nudges nothing.
      let sheet: SheetController | null = null
      return {
        preset: DIALOG_POPUP_PRESET,
        bind: () => ({ onSheet: (shown) => void (sheet = shown) }),
        onRefuse: () => sheet?.nudge(),
      }
    },
    slots: (slot) => ({ viewport: popupViewportSlot(slot) }),
  },
)
