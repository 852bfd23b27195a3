/**
 * A button that shows what is chosen and opens the list to choose from. With a field in the list, typing searches it; else
 * a letter goes to the next row that begins with it, also while the list is closed.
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
  itemAttrs,
  itemIndicatorSlot,
  itemLiveAttrs,
  keepFocusOnPress,
  separatorSlot,
  statusSlot,
} from '#renderer/kit/collection/listParts.ts'
import { rowUpdates } from '#renderer/kit/collection/rowUpdates.ts'
import { registerPopupElement } from '#renderer/kit/overlay/layers.ts'
import { isOwnSlotEvent, popupContentAttrs } from '#renderer/kit/overlay/popupAttributes.ts'
import { bindListContent, listAttrs, listContentProps } from '#renderer/kit/pickers/popupList/popupListSlots.ts'
import {
  initialPopupListState,
  popupListOptions,
  syncPopupListOptions,
} from '#renderer/kit/pickers/popupList/popupListState.ts'
import { raiseStoreFlag, settleTitledFlag } from '#renderer/kit/popup/storeBindings.ts'
import { createSelectController, type SelectApi } from './selectController.ts'
import type { SelectOptions, SelectState } from './selectState.ts'

type Row = Pick<PartView<SelectApi, ItemMeta>, 'key' | 'props' | 'api'>

/**
 * A boolean attribute is on whatever its text, even "false", so it is either written empty or
 * given as null.
 */
const flag = (on: boolean) => (on ? '' : null)

const isChosen = ({ key, props, api }: Row) => api.internal.isSelected(key, props.value)

/**
 * Names the list by the label part if there is one, else by the trigger. For the id "s1" that is
 * "s1-label" or "s1-trigger", which must match the ids those parts give themselves.
 */
const labelledBy = ({ labeled }: SelectState, id: string) => `${id}-${labeled ? 'label' : 'trigger'}`

export const select = definePrimitive({
  name: 'select',
  options: { ...popupListOptions, placeholder: 'string', autoComplete: 'string', presentation: 'string' },
  // Searchable starts as false and is raised by the input part when it binds. It is missing from
  // sync on purpose of this rule: options do not own it, and writing it there would undo what the
  // field has set.
  state: (options: SelectOptions): SelectState => ({
    ...initialPopupListState(options),
    searchable: false,
    placeholder: options.placeholder,
    autoComplete: options.autoComplete,
  }),
  sync: (options) => ({
    ...syncPopupListOptions(options),
    placeholder: options.placeholder,
    autoComplete: options.autoComplete,
  }),
  live: ['highlighted', 'listing', 'labels'],
  controlled: ['open', 'value', 'query'],
  agent: { actions: ['setOpen', 'setValue', 'clear', 'setQuery'], closed: true },
  api: createSelectController,
  slots: (slot) => ({
    root: rootSlot({ focusOnSelfClick: true }),
    label: slot({
      attrs: (state, { id }) => ({ id: `${id}-label`, ...stateAttrs(state) }),
      press: ({ api }) => api.focus(),
      // This flag decides whether the trigger and the list refer to the label's id, so it must
      // follow whether a label is really there.
      bind: (_, { store }) => raiseStoreFlag(store, 'labeled'),
    }),
    trigger: slot({
      props: { disabled: 'boolean', named: 'boolean' },
      role: 'combobox',
      focus: 'native',
      keys: ['ArrowDown', 'ArrowUp', 'Home', 'End', 'Enter', ' ', 'typeahead'],
      state: (state, { props, api }) => ({
        open: state.open,
        disabled: isDisabledState(state) || Boolean(props.disabled),
        readOnly: state.readOnly,
        required: state.required,
        placeholder: !api.internal.serialized().length,
      }),
      attrs(state, { id, props, api }) {
        // The trigger controls the list part if one is there, else the content, matching whichever
        // has the listbox role. While nothing is mounted there is no such id in the page, so the
        // reference is null.
        const { open, mounted, listed, labeled } = state
        // The trigger can be disabled by the whole select or by its own prop alone. The attributes
        // and the state given to a render function both have to combine the two.
        const disabled = isDisabledState(state) || Boolean(props.disabled)
        // While labeled is null, it is not yet known whether a label exists. The label is then
        // assumed, unless the trigger says it is named in another way. Once labeled is true or
        // false, that alone decides.
        const isNamed = labeled || (labeled === null && !props.named)
        return {
          id: `${id}-trigger`,
          type: 'button',
          'aria-haspopup': 'listbox',
          'aria-expanded': String(open),
          'aria-controls': mounted ? `${id}-${listed ? 'list' : 'content'}` : null,
          // Leaving it out would leave a name that the page no longer gives.
          ...(isNamed ? { 'aria-labelledby': `${id}-label` } : {}),
          'aria-readonly': state.readOnly ? 'true' : null,
          'aria-required': state.required ? 'true' : null,
          'data-placeholder': flag(!api.internal.serialized().length),
          ...openStateAttrs(open),
          ...stateAttrs(state),
          disabled: flag(disabled),
          'data-disabled': flag(disabled),
        }
      },
      on: {
        keydown: (event, { el, api }) => api.internal.onTriggerKeyDown(event, el),
        // The controller is not handed the trigger's own disabled prop, so it is checked here and
        // again in press. Without both checks a trigger disabled by itself could still be pressed.
        pointerdown(event, { el, props, api }) {
          if (!props.disabled) api.internal.pointerPress(event, el)
        },
        // Pointing at the trigger or focusing it prepares the popup ahead of opening. The content
        // part is present once prepared is set, even though it is not mounted as open.
        pointerenter: (_, { api }) => api.internal.prepare(),
        focusin: (_, { api }) => api.internal.prepare(),
      },
      press({ props, api }, event) {
        if (!props.disabled) api.internal.pressTrigger(event)
      },
      bind(_, { store, api }) {
        settleTitledFlag(store, 'labeled')
        // Put off to a microtask, so it runs after the synchronous work in which this trigger is
        // bound, including other parts bound in the same pass.
        queueMicrotask(api.internal.prepareForLabels)
      },
    }),
    value: slot({
      props: { placeholder: 'string', maxLabels: 'number', getMoreLabel: 'callback' },
      // Both the words and the raw labels are given, so a render function can use the finished
      // text or lay out the labels itself. The part's props limit and shorten only the text.
      state: ({ value }, { props, api }) => ({
        value,
        label: api.internal.valueText(props),
        labels: api.internal.labels(),
        placeholder: !api.internal.serialized().length,
      }),
      attrs: (_, { id, api }) => ({
        id: `${id}-value`,
        'data-placeholder': flag(!api.internal.serialized().length),
      }),
    }),
    content: slot({
      props: { ...listContentProps, alignItemWithTrigger: 'boolean' },
      // Only one element may be the listbox. When a list part is there it takes the role, and the
      // content around it, which may also hold a field, has none.
      role: ({ listed }) => (listed ? null : 'listbox'),
      roles: ['listbox'],
      // Present while mounted, while prepared ahead of opening, or for as long as the page asks to
      // keep it. Dropping the prepared case would leave no rows to read before the first opening.
      present: ({ mounted, prepared }, { props }) => mounted || prepared || Boolean(props.keepMounted),
      state: ({ open, presentation, multiple, status }, { api }) => ({
        ...{ open, presentation, multiple, status },
        items: api.internal.listbox.visibleData()?.list,
      }),
      // The listbox attributes go with the role, so they are left out here as soon as a list part
      // carries them.
      attrs: (state, { id }) => ({
        ...popupContentAttrs(state, id),
        ...(state.listed ? {} : listAttrs(state, labelledBy(state, id))),
        'data-presentation': state.presentation,
      }),
      on: {
        keydown(event, { el, api }) {
          if (isOwnSlotEvent(el, event)) api.internal.onContentKeyDown(event)
        },
      },
      connect: registerPopupElement,
      bind(el, part) {
        const { internal } = part.api
        return bindListContent(el, part as PartRecord, internal, {
          anchor: internal.triggerElement,
          // Read through a function, so a changed prop counts the next time the position is asked
          // for. Null means there is no aligned place, and the trigger stays the anchor.
          aligned: () => (part.props.alignItemWithTrigger ? internal.alignedAnchor(el) : null),
          initialFocus: internal.initialFocus,
        })
      },
    }),
    viewport: slot({ present: ({ presentation }) => presentation === 'sheet' }),
    list: slot({
      role: 'listbox',
      keys: { none: 'The content around it handles them.' },
      state: ({ multiple, status }, { api }) => ({
        ...{ multiple, status },
        items: api.internal.listbox.visibleData()?.list,
      }),
      attrs: (state, { id }) => ({ id: `${id}-list`, ...listAttrs(state, labelledBy(state, id)) }),
      // Raising this flag moves the listbox role and its attributes from the content to this part,
      // and points the trigger's aria-controls here.
      bind: (_, { store }) => raiseStoreFlag(store, 'listed'),
    }),
    input: slot({
      role: 'combobox',
      focus: 'native',
      keys: { none: 'The content around it handles them as they bubble from the field.' },
      state: (state) => ({ open: state.open, disabled: isDisabledState(state) }),
      // The browser's own completion, capitals and spelling marks are turned off, since the text
      // is a search and not a value. The field always refers to the list part's id, so it needs a
      // list part beside it.
      attrs: (state, { id }) => ({
        id: `${id}-input`,
        type: 'text',
        value: state.query,
        autocomplete: 'off',
        autocapitalize: 'none',
        spellcheck: 'false',
        'aria-autocomplete': 'list',
        'aria-expanded': String(state.open),
        'aria-controls': `${id}-list`,
        disabled: flag(isDisabledState(state)),
      }),
      live: liveAttrs((state, { api }) => ({ 'aria-activedescendant': api.internal.activeDescendant(state) })),
      on: { input: (event, { api }) => api.internal.typed(event) },
      bind(el, { store, api }) {
        // A field being there is what makes a select searchable. This one flag changes the focus
        // mode, the filter and how the rows are focused.
        store.set({ searchable: true })
        const stop = bindQueryInput(el, store)
        return () => {
          stop()
          // Looks again after the current work instead of setting false at once. If another field
          // replaces this one in the same pass, searchable stays true and the list does not switch
          // modes in between.
          queueMicrotask(() => store.set({ searchable: api.internal.searchElement() !== null }))
        }
      },
    }),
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
      // Must agree with the focus mode in the controller: active-descendant belongs to virtual
      // focus in the field, roving to real focus on the rows.
      focus: ({ searchable, focusInList }) => (searchable && !focusInList ? 'active-descendant' : 'roving'),
      ...rowUpdates<SelectState, Row>({
        own: ['highlighted', 'listing'],
        ignored: { ...ITEM_IGNORED_KEYS, searchable: 0, focusInList: 0, placeholder: 0, autoComplete: 0 },
        names: ITEM_LIVE_NAMES,
        // The same helper makes these attributes for the first drawing below, so a row that is
        // updated alone ends up as if it had been drawn anew.
        attrs: (state, row) => itemLiveAttrs(state, row, isChosen(row)),
        state: ({ highlighted }, row) => ({
          highlighted: highlighted === row.key,
          selected: isChosen(row),
          disabled: Boolean(row.props.disabled),
        }),
      }),
      // A row can be focused by script but is not a stop for Tab. The live attributes come last
      // and win over the fixed ones.
      attrs: (state, row): Attributes => ({
        tabindex: '-1',
        ...itemAttrs(row, Boolean(row.props.disabled)),
        ...itemLiveAttrs(state, row, isChosen(row)),
      }),
      on: {
        pointermove: (event, { key, api }) => api.internal.hover(key, event),
        pointerdown: keepFieldFocus,
        mousedown: keepFieldFocus,
      },
      press: ({ key, api }, event) => api.internal.choose(key, event),
      bind: (el, part) => bindItem(el, part as PartRecord<Loose, SelectApi>),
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
      // Without keepMounted the button goes away when nothing is chosen or the state is locked.
      present: (state, { props, api }) =>
        Boolean(props.keepMounted) || (!isLockedState(state) && api.internal.serialized().length > 0),
      state: (state) => ({ disabled: isLockedState(state) }),
      // Native disabled follows only the disabled state, while data-disabled follows the locked
      // state. A select that is locked but not disabled therefore shows the button as disabled and
      // still lets it take focus.
      attrs: (state) => ({
        type: 'button',
        disabled: flag(isDisabledState(state)),
        'data-disabled': flag(isLockedState(state)),
      }),
      press({ api }, event) {
        // Focus moves first, because clearing empties the value and can remove this very button,
        // and focus on a removed element is lost.
        api.internal.triggerElement()?.focus({ preventScroll: true })
        api.clear({ reason: 'clear-press', event })
      },
    }),
    'form-input': formInputSlot(),
    'value-input': valueInputSlot,
  }),
})

/** While a field searches the list, it keeps the focus. */
function keepFieldFocus(event: Event, part: { el: HTMLElement; api: SelectApi }) {
  // With real focus on the rows nothing is held back, so a pressed row may take the focus as
  // usual.
  if (part.api.internal.isVirtual()) keepFocusOnPress(event, part)
}
