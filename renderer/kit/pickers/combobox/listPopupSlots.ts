/** The popup of a combobox, and the list within it. */
import { keepFocusOnPress } from '#renderer/kit/collection/listParts.ts'
import { LIST_NAVIGATION_KEYS } from '#renderer/kit/collection/navigation.ts'
import type { PartRecord, SlotBuilder } from '#renderer/kit/core/types.ts'
import { registerPopupElement } from '#renderer/kit/overlay/layers.ts'
import { popupContentAttrs } from '#renderer/kit/overlay/popupAttributes.ts'
import { bindListContent, listAttrs, listContentProps } from '#renderer/kit/pickers/popupList/popupListSlots.ts'
import { raiseStoreFlag } from '#renderer/kit/popup/storeBindings.ts'
import type { ListPopupController } from './comboboxController.ts'
import type { ComboboxState } from './comboboxState.ts'

/**
 * Hands back what it is given. It is there for the types: each slot below is checked against the
 * state and controller of this popup.
 */
const slot: SlotBuilder<ComboboxState, ListPopupController> = (given) => given

/**
 * What a children function in either slot is told. `items` is an empty array where no data is
 * visible, so such a function can read its length without a check.
 */
const contentState = (
  { open, presentation, multiple, status }: ComboboxState,
  { api }: { api: ListPopupController },
) => ({ open, presentation, multiple, status, items: api.internal.listbox.visibleData()?.list ?? [] })

/**
 * For a root with the id "x" this is "x-label" once a label is there, and "x-input" otherwise.
 */
const listLabelledBy = ({ labeled }: ComboboxState, id: string) => `${id}-${labeled ? 'label' : 'input'}`

export const listContentSlot = slot({
  props: listContentProps,
  // One element at a time is the listbox. Once an inline list has raised `listed`, the content
  // around it steps back to "presentation".
  role: ({ listed }) => (listed ? 'presentation' : 'listbox'),
  roles: ['presentation', 'listbox'],
  keys: [...LIST_NAVIGATION_KEYS, 'Home', 'End', 'Enter', ' ', 'typeahead'],
  present: ({ mounted, prepared }, { props }) => mounted || prepared || Boolean(props.keepMounted),
  state: contentState,
  // The listbox attributes are left out together with the role, or both elements would claim to be
  // the list. `data-presentation` comes last and so wins over an attribute of that name from the
  // two spreads.
  attrs: (state, { id }) => ({
    ...popupContentAttrs(state, id),
    ...(state.listed ? {} : listAttrs(state, listLabelledBy(state, id))),
    'data-presentation': state.presentation,
  }),
  on: {
    pointerdown: keepFocusOnPress,
    mousedown: keepFocusOnPress,
    keydown: (event, { api }) => api.internal.onListKeyDown(event),
  },
  connect: registerPopupElement,
  // The input serves as the anchor, and the controller decides what gets focus first.
  bind(el, part) {
    const { internal } = part.api
    const { inputElement, initialFocus } = internal
    return bindListContent(el, part as PartRecord, internal, { anchor: inputElement, initialFocus })
  },
})

export const inlineListSlot = slot({
  role: 'listbox',
  keys: { none: "The field's input handles them, or the content around the list once focus is in it." },
  state: contentState,
  attrs: (state, { id }) => ({ id: `${id}-list`, ...listAttrs(state, listLabelledBy(state, id)) }),
  // The store is shared with the content slot, which reads this flag for its role and attributes.
  bind: (_, { store }) => raiseStoreFlag(store, 'listed'),
})
