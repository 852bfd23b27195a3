/**
 * A list that is always there, from which one chooses. Arrows move the focus from row to row; whether that chooses too is
 * its `activation`. With several values it works as the list of a file manager.
 */
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import type { Attributes, Loose, PartRecord, PartView } from '#renderer/kit/core/types.ts'
import { type ItemMeta, NOTHING_LISTED } from '#renderer/kit/collection/rows.ts'
import { stateAttrs } from '#renderer/kit/collection/forms.ts'
import { formInputSlot, valueInputSlot } from '#renderer/kit/collection/formSlots.ts'
import { itemIconSlot, OPTION_SELECTORS } from '#renderer/kit/collection/itemIcon.ts'
import {
  groupLabelledBy,
  groupLabelSlot,
  ITEM_LIVE_NAMES,
  ignoreItemKeysBut,
  itemAttrs,
  itemIndicatorSlot,
  itemLiveAttrs,
  registerItem,
} from '#renderer/kit/collection/listParts.ts'
import { parseOrientation } from '#renderer/kit/collection/navigation.ts'
import { rowUpdates } from '#renderer/kit/collection/rowUpdates.ts'
import { initialSelection, syncSelection } from '#renderer/kit/collection/selection.ts'
import { isOwnSlotEvent } from '#renderer/kit/overlay/popupAttributes.ts'
import {
  createListboxController,
  type ListboxApi,
  type ListboxOptions,
  type ListboxState,
} from './listboxController.ts'

/**
 * Serves both the first state and each later sync, so the defaults can't drift apart. Without an
 * explicit `activation`, several values give "manual", because each arrow key would otherwise
 * replace the whole choice; a single value gives "automatic".
 */
function settingsOf(options: ListboxOptions) {
  const { multiple, activation, deselectable, orientation, keepInView, items, name, form } = options
  return {
    activation: activation ?? (multiple ? 'manual' : 'automatic'),
    deselectable: Boolean(deselectable),
    orientation: parseOrientation(orientation, 'vertical' as const),
    keepInView: keepInView ?? true,
    disabled: Boolean(options.disabled),
    readOnly: Boolean(options.readOnly),
    required: Boolean(options.required),
    ...{ items, name, form },
  }
}

type Row = Pick<PartView<ListboxApi, ItemMeta>, 'key' | 'props' | 'api'>

/**
 * A row counts as disabled when the whole list is, so callers needn't ask twice.
 */
const isRowDisabled = ({ props, api }: Row) => Boolean(props.disabled) || api.internal.isDisabled()

const isRowSelected = ({ key, props, api }: Row) => api.internal.selection.isSelected(key, props.value)

/**
 * Asking for the claim isn't a mere question: while the stop is unknown, the first fitting row to
 * ask gets the place. The order in which rows are drawn therefore matters. One row has tabindex 0
 * and the others -1, which still lets code focus them. In a disabled list the attribute is null
 * for every row, so Tab passes them by.
 */
function liveAttrs(state: ListboxState, row: Row): Attributes {
  const { internal } = row.api
  const selected = isRowSelected(row)
  const stops = internal.claim(row.key, { selected, disabled: isRowDisabled(row) })
  return { ...itemLiveAttrs(state, row, selected), tabindex: internal.isDisabled() ? null : stops ? '0' : '-1' }
}

export const listbox = definePrimitive({
  name: 'listbox',
  options: {
    value: 'string',
    defaultValue: 'string',
    onValueChange: 'callback',
    multiple: 'boolean',
    activation: 'string',
    deselectable: 'boolean',
    orientation: 'string',
    loop: 'boolean',
    keepInView: 'boolean',
    items: 'value',
    itemToValue: 'value',
    isItemEqualToValue: 'value',
    onHighlight: 'callback',
    disabled: 'boolean',
    readOnly: 'boolean',
    required: 'boolean',
    name: 'string',
    form: 'string',
    controller: 'value',
  },
  // The stop and the listing start empty and are filled in by the controller. Until then the rows
  // settle by `claim` which of them Tab reaches.
  state: (options: ListboxOptions): ListboxState => ({
    ...initialSelection(options),
    ...settingsOf(options),
    highlighted: null,
    stop: null,
    listing: NOTHING_LISTED,
    mounts: 0,
    formDisabled: false,
    groupLabels: [],
  }),
  // Covers only what comes from the options. `highlighted`, `stop`, `listing` and `mounts` belong
  // to the controller and must stay out, or new options would throw away the user's place in the
  // list.
  sync: (options) => ({ ...syncSelection(options), ...settingsOf(options) }),
  live: ['highlighted', 'listing'],
  controlled: ['value'],
  agent: { actions: ['setValue', 'clear', 'selectAll'], closed: true },
  api: createListboxController,
  slots: (slot) => ({
    root: slot({
      role: 'listbox',
      keys: ['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Home', 'End', 'Enter', ' ', 'typeahead', 'mod+a'],
      state: ({ multiple, orientation, disabled, readOnly, required, items }) => ({
        ...{ multiple, orientation, disabled, readOnly, required, items },
      }),
      // The tabindex of -1 keeps the list itself out of the Tab order but lets it take the focus
      // from code or a click, which `focusin` below then hands on to a row.
      attrs: (state, { id, api }) => ({
        id: `${id}-listbox`,
        tabindex: '-1',
        'aria-multiselectable': state.multiple ? 'true' : null,
        'aria-orientation': state.orientation,
        'aria-disabled': api.internal.isDisabled() ? 'true' : null,
        'aria-readonly': state.readOnly ? 'true' : null,
        'aria-required': state.required ? 'true' : null,
        'data-orientation': state.orientation,
        ...stateAttrs(state),
      }),
      on: {
        // Key events bubble up from whatever sits inside the rows, so the list first asks whether
        // this one is meant for it.
        keydown(event, { el, api }) {
          if (isOwnSlotEvent(el, event, '[role="listbox"]')) api.internal.onKeyDown(event, el)
        },
        focusin(event, { el, api }) {
          // Focus on a row bubbles up here as well, but then the target is the row. Without this
          // test the focus would be thrown back to the stop each time a row got it.
          if (event.target === el) api.internal.focusStop()
        },
        focusout(event, { el, api }) {
          // When the focus goes straight to another element inside, nothing has to be done. A
          // missing `relatedTarget` says little, so `blurred` waits and looks where the focus has
          // ended up.
          if (!el.contains(event.relatedTarget as Node | null)) api.internal.blurred(event)
        },
      },
    }),
    item: slot({
      props: {
        value: 'key',
        label: 'string',
        disabled: 'boolean',
        index: 'number',
        group: { kind: 'string', from: 'group.id' },
      },
      role: 'option',
      focus: 'roving',
      ...rowUpdates({
        own: ['highlighted', 'stop', 'listing'],
        ignored: ignoreItemKeysBut('disabled', 'formDisabled'),
        names: [...ITEM_LIVE_NAMES, 'tabindex'],
        attrs: liveAttrs,
        state: ({ highlighted }, row) => ({
          highlighted: highlighted === row.key,
          selected: isRowSelected(row),
          disabled: isRowDisabled(row),
        }),
      }),
      // The full drawing uses the same `liveAttrs` as the row updates above, so both always agree
      // on the tabindex. It is spread last and wins where both parts set the same name.
      attrs: (state, row) => ({ ...itemAttrs(row, isRowDisabled(row)), ...liveAttrs(state, row) }),
      on: {
        // Since the event bubbles, focus on a control within the row makes the row highlighted and
        // the Tab row too.
        focusin: (_, { key, api }) => api.internal.focused(key),
        mousedown(event, { store }) {
          // Else the browser would mark the text between.
          if (event.shiftKey && store.get().multiple) event.preventDefault()
        },
      },
      // The event may be absent, and `press` then treats it like a touch: in a list with several
      // values it toggles the row.
      press: ({ key, api }, event) => api.internal.press(key, event),
      bind: (el, part) => registerItem(el, part as PartRecord<Loose, ListboxApi>),
    }),
    'item-indicator': itemIndicatorSlot,
    'item-icon': itemIconSlot(OPTION_SELECTORS),
    group: slot({
      props: { id: 'id' },
      role: 'group',
      attrs: (state, { id, key }) => ({ 'aria-labelledby': groupLabelledBy(state, id, key) }),
    }),
    'group-label': groupLabelSlot,
    separator: slot({ role: 'none', attrs: () => ({ 'aria-hidden': 'true' }) }),
    'form-input': formInputSlot(),
    'value-input': valueInputSlot,
  }),
})
