/**
 * A field with suggestions. Typing searches them, arrows move a highlight through them while the focus stays in the field,
 * and Enter takes the highlighted one. Where the page allows it, any other text is a value too.
 */
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { liveAttrs } from '#renderer/kit/core/parts/liveAttributes.ts'
import { openStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import type { Attributes, Loose, PartRecord, PartView } from '#renderer/kit/core/types.ts'
import type { ItemMeta } from '#renderer/kit/collection/rows.ts'
import { isDisabledState, isLockedState, stateAttrs } from '#renderer/kit/collection/forms.ts'
import { formInputSlot, rootSlot, valueInputSlot } from '#renderer/kit/collection/formSlots.ts'
import { bindQueryInput } from '#renderer/kit/collection/inputValue.ts'
import { itemTextSlot } from '#renderer/kit/collection/itemText.ts'
import {
  arrowSlot,
  bindItem,
  emptySlot,
  groupLabelSlot,
  groupSlot,
  ITEM_IGNORED_KEYS,
  ITEM_LIVE_NAMES,
  itemIndicatorSlot,
  itemLiveAttrs,
  keepFocusOnPress,
  optionIdOf,
  separatorSlot,
  statusSlot,
} from '#renderer/kit/collection/listParts.ts'
import { LIST_NAVIGATION_KEYS } from '#renderer/kit/collection/navigation.ts'
import { rowUpdates } from '#renderer/kit/collection/rowUpdates.ts'
import { openerOfEvent } from '#renderer/kit/overlay/behaviors.ts'
import {
  initialPopupListState,
  popupListOptions,
  syncPopupListOptions,
} from '#renderer/kit/pickers/popupList/popupListState.ts'
import { bindSheetTrigger } from '#renderer/kit/popup/sheetTrigger.ts'
import { raiseStoreFlag } from '#renderer/kit/popup/storeBindings.ts'
import { createListPopupController, type ListPopupController } from './comboboxController.ts'
import type { ComboboxOptions, ComboboxState } from './comboboxState.ts'
import { queryTextOf } from './comboboxText.ts'
import { inlineListSlot, listContentSlot } from './listPopupSlots.ts'

type Row = Pick<PartView<ListPopupController, ItemMeta>, 'key' | 'props' | 'api'>

/**
 * An empty string is how HTML writes a boolean attribute that is on; null stands for off.
 */
const flag = (on: boolean) => (on ? '' : null)

const controlState = (state: ComboboxState) => ({
  open: state.open,
  disabled: isDisabledState(state),
  readOnly: state.readOnly,
  required: state.required,
})

/**
 * The attribute aria-controls should name an element that exists, so nothing is given before the
 * popup is mounted. For the id c1 the answer is c1-list when listed is set, else c1-content.
 */
const listControlsId = ({ mounted, listed }: ComboboxState, id: string) =>
  mounted ? `${id}-${listed ? 'list' : 'content'}` : null

/**
 * A chosen row never counts as blocked by the limit. With maxSelected 2 and two rows chosen, a
 * third gets maxReached and disabled, while the two stay enabled so that a press can take them
 * out.
 */
function itemState({ highlighted }: Pick<ComboboxState, 'highlighted'>, { key, props, api }: Row) {
  const selected = api.internal.isSelected(key, props.value)
  const maxReached = !selected && api.internal.maxReached()
  return { highlighted: highlighted === key, selected, maxReached, disabled: Boolean(props.disabled) || maxReached }
}

/**
 * The two disabled attributes come after the spread and win over it, because they must count the
 * limit as well as the row's own disabled prop.
 */
function rowAttrs(state: ComboboxState, row: Row): Attributes {
  const { selected, disabled } = itemState(state, row)
  return {
    ...itemLiveAttrs(state, row, selected),
    'aria-disabled': disabled ? 'true' : null,
    'data-disabled': flag(disabled),
  }
}

export const combobox = definePrimitive({
  name: 'combobox',
  options: {
    ...popupListOptions,
    maxSelected: 'number',
    // No attribute leaves the option undefined, the word always is kept, false turns it off, and
    // any other text, an empty one included, turns it on.
    autoHighlight: (text) => (text === null ? undefined : text === 'always' ? text : text !== 'false'),
    keepQuery: 'boolean',
    allowCustomValue: 'boolean',
  },
  state(options: ComboboxOptions): ComboboxState {
    const state = initialPopupListState(options)
    // The first that is neither null nor undefined wins, so an empty query keeps the field empty
    // even when a value is chosen. Only without both is the text derived from the value.
    const query = options.query ?? options.defaultQuery ?? queryTextOf(options, state.value)
    // With dirty false at the start, a single combobox treats its first text as a name and filters
    // nothing. The flags labeled and inlineInput are raised later, when the label and the input
    // bind.
    return { ...state, query, labeled: false, dirty: false, inlineInput: false, maxSelected: options.maxSelected }
  },
  // The limit has to be copied on each sync, since maxReached reads it from the store and not from
  // the options.
  sync: (options) => ({ ...syncPopupListOptions(options), maxSelected: options.maxSelected }),
  live: ['highlighted', 'listing', 'labels'],
  controlled: ['open', 'value', 'query'],
  agent: { actions: ['setOpen', 'setValue', 'clear', 'setQuery'] },
  api: createListPopupController,
  slots: (slot) => ({
    root: rootSlot({ focusOnSelfClick: false }),
    label: slot({
      // The input's aria-labelledby names this id, and the for attribute names the input's id, so
      // the patterns must change together.
      attrs: (state, { id }) => ({ id: `${id}-label`, for: `${id}-input`, ...stateAttrs(state) }),
      press({ el, api }) {
        // The browser does the same for its own labels.
        if (!(el instanceof HTMLLabelElement && el.control)) api.focus()
      },
      bind: (_, { store }) => raiseStoreFlag(store, 'labeled'),
    }),
    input: slot({
      role: 'combobox',
      focus: 'native',
      keys: [...LIST_NAVIGATION_KEYS, 'Enter', 'Tab', 'Backspace'],
      state: controlState,
      attrs: (state, { id }) => ({
        id: `${id}-input`,
        type: 'text',
        value: state.query,
        autocomplete: 'off',
        autocapitalize: 'none',
        spellcheck: 'false',
        'aria-autocomplete': 'list',
        'aria-expanded': String(state.open),
        'aria-controls': listControlsId(state, id),
        ...(state.labeled ? { 'aria-labelledby': `${id}-label` } : {}),
        'aria-required': state.required ? 'true' : null,
        readonly: flag(Boolean(state.readOnly)),
        disabled: flag(isDisabledState(state)),
        ...openStateAttrs(state.open),
        ...stateAttrs(state),
      }),
      live: liveAttrs((state, { api }) => ({ 'aria-activedescendant': api.internal.activeDescendant(state) })),
      on: {
        input: (event, { api }) => api.internal.onInput(event),
        keydown: (event, { api }) => api.internal.onInputKeyDown(event),
        // Focus that stays within the field's parts or the popup changes nothing. Leaving for
        // another element closes the list; leaving for none closes it only if the document still
        // has the focus and no sheet is shown.
        focusout(event, { store, api }) {
          const target = event.relatedTarget as Node | null
          const { contentElement, ownsElement, hide } = api.internal
          if (!store.get().open || ownsElement(target) || contentElement()?.contains(target)) return
          // Another window has the focus: the list waits for its return. A sheet has only taken the field along.
          const isLost = document.hasFocus() && store.get().presentation !== 'sheet'
          if (target || isLost) hide({ reason: 'focus-out', event })
        },
      },
      press({ store, api }, event) {
        // A press in the field of an open list leaves the list alone; closing by a second press is
        // the trigger's work.
        if (!store.get().open) api.internal.show(openerOfEvent(event), { reason: 'trigger-press', event })
      },
      bind(el, { store, api }) {
        // Deferred to a microtask, so it runs after the synchronous binding now under way.
        queueMicrotask(api.internal.prepareForLabels)
        const stop = bindQueryInput(el, store)
        // A field inside the popup doesn't raise inlineInput, so the trigger stays a tab stop and
        // the closed popup can be reached by keyboard. A field on the page raises it, and the
        // trigger gets tabindex -1.
        const isInPopup = Boolean(el.closest('[data-slot="combobox-content"]'))
        const release = isInPopup ? undefined : raiseStoreFlag(store, 'inlineInput')
        const unbind = bindSheetTrigger(el, {
          store,
          presentation: api.internal.presentation!,
          open(event) {
            if (!api.internal.isEditable()) return false
            api.internal.show('touch', { reason: 'trigger-press', event })
            return true
          },
        })
        return () => {
          stop()
          release?.()
          unbind()
        }
      },
    }),
    trigger: slot({
      state: controlState,
      attrs: (state, { id }) => ({
        type: 'button',
        tabindex: state.inlineInput ? '-1' : null,
        'aria-expanded': String(state.open),
        'aria-controls': listControlsId(state, id),
        disabled: flag(isDisabledState(state)),
        ...openStateAttrs(state.open),
        ...stateAttrs(state),
      }),
      on: {
        pointerdown: keepFocusOnPress,
        mousedown: keepFocusOnPress,
        keydown: (event, { api }) => api.internal.onTriggerKeyDown(event),
      },
      press({ store, api }, event) {
        const { inputElement, show, hide, opensSheet } = api.internal
        const details = { reason: 'trigger-press', event }
        // Read before the focus moves, so that nothing the focusing sets off can turn a close into
        // an open.
        const { open } = store.get()
        const by = openerOfEvent(event)
        // The field takes the focus except when a touch is about to open a sheet: there it would
        // bring up the on-screen keyboard. With preventScroll the page stays where it is.
        if (open || !opensSheet(by)) inputElement()?.focus({ preventScroll: true })
        if (open) hide(details)
        else show(by, details)
      },
    }),
    content: listContentSlot,
    viewport: slot({ present: ({ presentation }) => presentation === 'sheet' }),
    header: slot({ present: ({ presentation, mounted }) => presentation === 'sheet' && mounted }),
    list: inlineListSlot,
    item: slot({
      props: {
        value: 'key',
        label: 'string',
        keywords: 'list',
        disabled: 'boolean',
        index: 'number',
        group: { kind: 'string', from: 'group.id' },
      },
      role: 'option',
      focus: 'active-descendant',
      ...rowUpdates<ComboboxState, Row>({
        own: ['highlighted', 'listing'],
        ignored: ITEM_IGNORED_KEYS,
        names: [...ITEM_LIVE_NAMES, 'aria-disabled', 'data-disabled'],
        attrs: rowAttrs,
        state: itemState,
      }),
      // A tabindex of -1 lets a script focus the row, which is needed only while the list holds
      // the real focus. Otherwise the field keeps it and aria-activedescendant points at the row's
      // id.
      attrs: (state, row) => ({
        id: optionIdOf(row.id, row.key),
        tabindex: state.focusInList ? '-1' : null,
        ...rowAttrs(state, row),
      }),
      on: {
        pointerdown: keepFocusOnPress,
        mousedown: keepFocusOnPress,
        pointermove: (event, { key, api }) => api.internal.hover(key, event),
      },
      press: ({ key, api }, event) => api.internal.choose(key, event),
      bind: (el, part) => bindItem(el, part as PartRecord<Loose, ListPopupController>),
    }),
    'item-text': itemTextSlot,
    'item-indicator': itemIndicatorSlot,
    group: groupSlot,
    'group-label': groupLabelSlot,
    separator: separatorSlot,
    empty: emptySlot,
    status: statusSlot,
    arrow: arrowSlot,
    clear: slot({
      props: { keepMounted: 'boolean' },
      // Without keepMounted the button shows while there is something to clear, a value or any
      // text, even a single space, and never in a locked field.
      present: (state, { props, api }) =>
        Boolean(props.keepMounted) ||
        (!isLockedState(state) && (api.internal.serialized().length > 0 || state.query !== '')),
      state: (state) => ({ disabled: isLockedState(state) }),
      // The native attribute follows isDisabledState and data-disabled follows isLockedState, so
      // the look can say locked while the button itself is not natively disabled.
      attrs: (state) => ({
        type: 'button',
        disabled: flag(isDisabledState(state)),
        'data-disabled': flag(isLockedState(state)),
      }),
      on: { pointerdown: keepFocusOnPress, mousedown: keepFocusOnPress },
      // Once value and text are gone the button may leave the page and take the focus with it, so
      // the field is focused afterwards. A refused clear moves the focus too.
      press({ api }, event) {
        api.clear({ reason: 'clear-press', event })
        api.internal.inputElement()?.focus({ preventScroll: true })
      },
    }),
    value: slot({
      props: { maxLabels: 'number', getMoreLabel: 'callback' },
      state: ({ value }, { props, api }) => ({
        ...{ value, labels: api.internal.labels() },
        label: api.internal.valueText(props),
      }),
    }),
    'form-input': formInputSlot(),
    'value-input': valueInputSlot,
  }),
})
