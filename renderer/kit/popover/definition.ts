/*
 * Declares the popover as a primitive: its options, its first state, its api and the slots that
 * its parts render. The behaviour comes from the shared popup wiring with the popover preset;
 * added here is a lookup of the shortcut that belongs to a trigger. The shortcut slot reads that
 * lookup from the api's internal object, so the api has to be built by createPopoverApi.
 */
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import type { PrimitiveContext } from '#renderer/kit/core/types.ts'
import { findPartShortcut } from '#renderer/kit/popup/partShortcuts.ts'
import { initialPopupState, parseDialogModalOption } from '#renderer/kit/popup/popupState.ts'
import { POPOVER_POPUP_PRESET } from '#renderer/kit/popup/presets.ts'
import {
  popupArrowSlot,
  popupCloseSlot,
  popupContentSlot,
  popupDescriptionSlot,
  popupShortcutTriggerSlot,
  popupTitleSlot,
  popupViewportSlot,
  shortcutSlot,
} from '#renderer/kit/popup/slots.ts'
import type { PopupApi, PopupOptions, PopupState, PopupWiring } from '#renderer/kit/popup/types.ts'
import { wirePopup } from '#renderer/kit/popup/wirePopup.ts'

interface PopoverState extends PopupState {
  apple: boolean
}

interface PopoverWiring extends PopupWiring {
  shortcutOf(el: Element): string | undefined
}

export function createPopoverApi(ctx: PrimitiveContext<PopupOptions, PopoverState>): PopupApi<PopoverWiring> {
  const api = wirePopup(ctx, { preset: POPOVER_POPUP_PRESET })
  const shortcutOf = (el: Element) => findPartShortcut(ctx, 'trigger', el, { beside: true })
  // Object.assign extends the existing internal object in place, so whoever already holds it sees
  // shortcutOf as well. A fresh object would split the two.
  return { ...api, internal: Object.assign(api.internal, { shortcutOf }) }
}

/** A panel beside its trigger. The page behind it goes on. */
export const popover = definePrimitive({
  name: 'popover',
  options: {
    open: 'boolean',
    defaultOpen: 'boolean',
    onOpenChange: 'callback',
    onOpenChangeComplete: 'callback',
    onPayloadChange: 'callback',
    modal: parseDialogModalOption,
    openOnHover: 'boolean',
    delay: 'number',
    closeDelay: 'number',
    dismissible: 'boolean',
    onDismissAttempt: 'callback',
    container: 'value',
    controller: 'value',
    presentation: 'string',
  },
  state: (options: PopupOptions): PopoverState => ({ ...initialPopupState(options), apple: false }),
  // An undefined open gives an empty patch, because { open: undefined } would overwrite the state
  // that the popover keeps for itself.
  sync: ({ open }) => (open === undefined ? {} : { open }),
  api: createPopoverApi,
  // Before its element exists, the shortcut slot passes on the empty el and looks nothing up.
  slots: (slot) => ({
    trigger: popupShortcutTriggerSlot(slot),
    content: popupContentSlot(slot),
    viewport: popupViewportSlot(slot),
    title: popupTitleSlot(slot),
    description: popupDescriptionSlot(slot),
    close: popupCloseSlot(slot),
    arrow: popupArrowSlot(slot),
    shortcut: shortcutSlot(slot, (_, { api }, el) => el && api.internal.shortcutOf(el)),
  }),
  agent: { actions: ['setOpen'] },
})

export const popoverSlots = popover.slots
