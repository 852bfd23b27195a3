/**
 * A list of things to do, found by typing. The field keeps the focus while arrows move the highlight; Enter runs the row.
 * Rows may open pages of further rows, and one whose work takes a while stays busy until it is done.
 */
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { liveAttrs } from '#renderer/kit/core/parts/liveAttributes.ts'
import { onPartProps } from '#renderer/kit/core/parts/registry.ts'
import { normalizeChord } from '#renderer/kit/core/page/chords.ts'
import type { Attributes, Loose, PartRecord, PartView } from '#renderer/kit/core/types.ts'
import { NOTHING_LISTED } from '#renderer/kit/collection/rows.ts'
import { bindQueryInput } from '#renderer/kit/collection/inputValue.ts'
import { itemIconSlot, OPTION_SELECTORS } from '#renderer/kit/collection/itemIcon.ts'
import { itemTextSlot } from '#renderer/kit/collection/itemText.ts'
import {
  emptySlot,
  groupLabelSlot,
  groupSlot,
  ITEM_LIVE_NAMES,
  itemLiveAttrs,
  keepFocusOnPress,
  optionIdOf,
  registerItem,
  separatorSlot,
  statusSlot,
} from '#renderer/kit/collection/listParts.ts'
import { parseFilterOption } from '#renderer/kit/collection/matching.ts'
import { LIST_NAVIGATION_KEYS } from '#renderer/kit/collection/navigation.ts'
import { rowUpdates } from '#renderer/kit/collection/rowUpdates.ts'
import { shortcutSlot } from '#renderer/kit/popup/slots.ts'
import { syncApplePlatform } from '#renderer/kit/popup/storeBindings.ts'
import { type CommandApi, createCommandController } from './commandController.ts'
import type { CommandItemProps, CommandOptions, CommandState } from './commandState.ts'

/**
 * The part of an item that its live attributes need, so `rowAttrs` serves both the full `attrs` of
 * the slot and the narrower updates made by `rowUpdates`.
 */
type Row = Pick<PartView<CommandApi, CommandItemProps>, 'key' | 'props' | 'api'>

/**
 * Off is null rather than the text "false", because a CSS selector such as `[data-pending]`
 * matches the attribute whatever it says.
 */
const flag = (on: boolean) => (on ? '' : null)

/**
 * The spread comes first so that the lines after it win over what `itemLiveAttrs` gives. A busy
 * row also reports itself as disabled, though its prop says nothing of the kind: with "save" in
 * `pending`, the row "save" gets both `aria-disabled` and `aria-busy`. `data-disabled` is set from
 * the prop alone, so styles can still tell the two apart.
 */
function rowAttrs(state: CommandState, row: Row): Attributes {
  const isPending = state.pending.includes(row.key)
  return {
    ...itemLiveAttrs(state, row, state.highlighted === row.key),
    'data-selected': null,
    'aria-disabled': row.props.disabled || isPending ? 'true' : null,
    'aria-busy': isPending ? 'true' : null,
    'data-pending': flag(isPending),
  }
}

/**
 * Mostly declarations: the behaviour lives in the controller that `api` creates, and the slots
 * reach it through `api.internal`. `state` gives the start, and `sync` carries props into the
 * store later on.
 */
export const command = definePrimitive({
  name: 'command',
  options: {
    value: 'string',
    defaultValue: 'string',
    onValueChange: 'callback',
    query: 'string',
    defaultQuery: 'string',
    onQueryChange: 'callback',
    pages: 'list',
    defaultPages: 'list',
    onPagesChange: 'callback',
    onAction: 'action',
    pendingAnnouncement: 'string',
    items: 'value',
    emptyItems: 'value',
    filter: parseFilterOption(['contains', 'startsWith', 'fuzzy'], 'fuzzy'),
    autoHighlight: 'boolean',
    loop: 'boolean',
    status: 'string',
    onLoadMore: 'callback',
    announcement: 'value',
    controller: 'value',
  },
  // A controlled option wins over its default. `highlighted` starts as null even where a value is
  // given; `commandListController` moves it to the value when it is set up.
  state: (options: CommandOptions): CommandState => ({
    open: true,
    value: options.value ?? options.defaultValue ?? null,
    highlighted: null,
    query: options.query ?? options.defaultQuery ?? '',
    pages: options.pages ?? options.defaultPages ?? [],
    queries: [],
    items: options.items,
    status: options.status ?? 'idle',
    pending: [],
    error: null,
    apple: false,
    mounts: 0,
    settled: false,
    groupLabels: [],
    listing: NOTHING_LISTED,
  }),
  // An undefined `value`, `query` or `pages` leaves its key out altogether, so a list that isn't
  // controlled keeps what the person has done. `items` and `status` are taken over in any case, a
  // missing status as "idle". A controlled value brings `highlighted` along, so the two don't
  // drift apart.
  sync: ({ items, status = 'idle', value, query, pages }) => ({
    items,
    status,
    ...(value !== undefined && { value, highlighted: value }),
    ...(query !== undefined && { query }),
    ...(pages !== undefined && { pages }),
  }),
  live: ['value', 'highlighted', 'listing'],
  controlled: ['value', 'query', 'pages'],
  agent: { actions: ['setValue', 'setQuery', 'setPages'] },
  api: createCommandController,
  slots: (slot) => ({
    root: slot({
      // The last entry is the page on top: "theme" for ["settings", "theme"], and undefined while
      // no page is open.
      state: ({ pages, status }) => ({ page: pages.at(-1), loading: status === 'loading' }),
      attrs: ({ status }) => ({ 'data-loading': flag(status === 'loading') }),
      bind(el, { api, store }) {
        // Rows hand `state.apple` to `normalizeChord` for their `aria-keyshortcuts`, so the
        // platform has to reach the store.
        syncApplePlatform(store)
        return api.internal.bindDataShortcuts(el)
      },
    }),
    input: slot({
      role: 'combobox',
      focus: 'native',
      keys: [...LIST_NAVIGATION_KEYS, 'Enter', 'Escape', 'Backspace'],
      state: ({ pages }) => ({ page: pages.at(-1) }),
      // The ids made from the root's tie the two elements together: the input points at the list
      // by `aria-controls`, the list takes its name from the input. `aria-expanded` is constant
      // because the list has no closed state; `open` is typed as `true`.
      attrs: ({ query }, { id }) => ({
        id: `${id}-input`,
        value: query,
        type: 'text',
        autocomplete: 'off',
        autocapitalize: 'none',
        spellcheck: 'false',
        'aria-expanded': 'true',
        'aria-autocomplete': 'list',
        'aria-controls': `${id}-list`,
      }),
      live: liveAttrs((state, { api }) => ({ 'aria-activedescendant': api.internal.activeDescendant(state) })),
      on: {
        input: (event, { el, api }) => void api.internal.typed(el as HTMLInputElement, event),
        keydown: (event, { api }) => api.internal.onInputKeyDown(event),
      },
      bind: (el, { store }) => bindQueryInput(el, store),
    }),
    list: slot({
      role: 'listbox',
      keys: { none: 'The search field handles them, and keeps focus while they move the highlight.' },
      // `visibleData()` may give nothing; whoever reads this state gets an array all the same.
      state: ({ status }, { api }) => ({ status, items: api.internal.listbox.visibleData()?.list ?? [] }),
      attrs: ({ status }, { id }) => ({
        id: `${id}-list`,
        'aria-labelledby': `${id}-input`,
        'aria-busy': status === 'loading' ? 'true' : null,
      }),
      on: { pointerdown: keepFocusOnPress, mousedown: keepFocusOnPress },
      bind(el, { api, store }) {
        let bound = true
        // Waits a microtask so that rows bound in the same pass can register first. `bound` covers
        // a list that is removed before the microtask runs: the late write would otherwise call a
        // list settled that is gone.
        queueMicrotask(() => bound && store.set({ settled: true }))
        syncApplePlatform(store)
        const stop = api.internal.loadMore.bind(el)
        // `settled` goes back to false so that a list mounted again waits for its rows once more,
        // instead of losing the highlight to a list that is still empty.
        return () => {
          bound = false
          stop()
          store.set({ settled: false })
        }
      },
    }),
    item: slot({
      props: {
        value: 'id',
        label: 'string',
        keywords: 'list',
        disabled: 'boolean',
        shortcut: 'string',
        page: 'string',
        index: 'number',
        onSelect: 'action',
        group: { kind: 'string', from: 'group.id' },
        inPage: { kind: 'string', from: 'page.value' },
        data: 'boolean',
      },
      role: 'option',
      focus: 'active-descendant',
      ...rowUpdates<CommandState, Row>({
        own: ['highlighted', 'listing', 'pending'],
        ignored: {
          open: 0,
          value: 0,
          query: 0,
          queries: 0,
          items: 0,
          status: 0,
          mounts: 0,
          settled: 0,
          groupLabels: 0,
        },
        names: [...ITEM_LIVE_NAMES, 'aria-disabled', 'aria-busy', 'data-pending'],
        attrs: rowAttrs,
        // The state holds a single error, so a row shows its reason just as long as the error
        // carries its key. When another row fails, this one's `error` is undefined again.
        state: ({ highlighted, pending, error }, { key, props }) => ({
          highlighted: highlighted === key,
          disabled: Boolean(props.disabled),
          pending: pending.includes(key),
          error: error?.key === key ? error.reason : undefined,
        }),
      }),
      // `inPage` is the `value` of the enclosing page part. It goes through the same test as the
      // page itself, so a page and its rows come and go together.
      present: (state, { props, api }) => api.internal.onCurrentPage(state, props.inPage),
      // `rowAttrs` is spread in here too, so a full drawing and a live update agree on the
      // attributes they share.
      attrs: (state, row) => ({
        id: optionIdOf(row.id, row.key),
        'data-disabled': flag(Boolean(row.props.disabled)),
        'aria-keyshortcuts': row.props.shortcut ? normalizeChord(row.props.shortcut, state.apple) : null,
        ...rowAttrs(state, row),
      }),
      on: {
        pointerdown: keepFocusOnPress,
        mousedown: keepFocusOnPress,
        pointermove: (event, { key, api }) => api.internal.hover(key, event),
      },
      press: ({ key, api }, event) => api.internal.press(key, event),
      // A row's props can change while its element stays, so the shortcut is given a way to listen
      // for them through `onPartProps`. The registration and the shortcut are held separately, and
      // the cleanup has to release both.
      bind(el, part) {
        const release = registerItem(el, part as PartRecord<Loose, CommandApi>)
        const unbind = part.api.internal.bindItemShortcut(el, part.key, (listener) => onPartProps(part, listener))
        return () => {
          release()
          unbind()
        }
      },
    }),
    'item-text': itemTextSlot,
    'item-icon': itemIconSlot(OPTION_SELECTORS),
    group: groupSlot,
    'group-label': groupLabelSlot,
    separator: separatorSlot,
    empty: emptySlot,
    status: statusSlot,
    page: slot({
      props: { value: 'string' },
      present: (state, { props, api }) => api.internal.onCurrentPage(state, props.value),
    }),
    shortcut: shortcutSlot(slot, (_, { api }, el) => (el ? api.internal.shortcutOf(el) : undefined)),
  }),
})
