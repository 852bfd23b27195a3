/**
 * The parts inside of every list: rows, groups, and what is said when there is nothing. A component puts them into its
 * table of slots, and what they work with into `api.internal` (`ListInternal`).
 */
import { startEnterTransition } from '#renderer/kit/core/focus/transitions.ts'
import { idFragment, openStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import { directAttrs } from '#renderer/kit/core/parts/liveAttributes.ts'
import type {
  Attributes,
  Cleanup,
  Loose,
  PartBinding,
  PartRecord,
  PopupController,
  SlotBuilder,
} from '#renderer/kit/core/types.ts'
import type { MatchMode } from '#renderer/kit/overlay/folding.ts'
import { slotSelects } from '#renderer/kit/popup/slotSelects.ts'
import { pushStoreListEntry } from '#renderer/kit/popup/storeBindings.ts'
import type { CollectionEngine } from './engine.ts'
import type { ItemMeta, Listing } from './rows.ts'
import type { CollectionItem } from './items.ts'
import { diffListings } from './listing.ts'
import type { SelectionController } from './selection.ts'

export interface ListState {
  highlighted: string | null
  listing: Listing
  /** Groups that have a label on the page. */
  groupLabels: readonly string[]
  items: readonly CollectionItem[] | undefined
}

export interface ListInternal {
  listbox: CollectionEngine
  keyOf(value: Loose): string
  selection?: SelectionController
  /** What the rows are searched by, and how to mark it in them. */
  filterQuery?(): string
  matchQuery?(): string
  matchMode?(): MatchMode | undefined
  /** Whether it is known that there are no rows. */
  isEmpty?(state: Loose): boolean
  popup?: PopupController
}

export interface ListApi {
  internal: ListInternal
}

const slot: SlotBuilder<ListState & { status: string; query: string; open: boolean }, ListApi> = (given) => given

// Rows -------------------------------------------------------------------------------------------------------------------

const itemIgnoredKeys = [
  ...['open', 'mounted', 'value', 'initial', 'trigger', 'query', 'dirty', 'status', 'listed', 'labeled'],
  ...['inlineInput', 'multiple', 'maxSelected', 'disabled', 'readOnly', 'required', 'name', 'form', 'formDisabled'],
  ...['items', 'labels', 'icons', 'mounts', 'settled', 'presentation', 'prepared', 'groupLabels', 'payload'],
  ...['titled', 'described', 'modal'],
]

/** For `slotSelects`. */
export const ignoreItemKeysBut = (...but: string[]): Record<string, readonly never[]> =>
  Object.fromEntries(itemIgnoredKeys.filter((key) => !but.includes(key)).map((key) => [key, []]))

/** What no row depends on. Choosing and searching reach a row through its code in `listing`. */
export const ITEM_IGNORED_KEYS = ignoreItemKeysBut()

/** For what lies inside a row and follows whether that is chosen. */
export const insideItemSelects = slotSelects({
  ...ITEM_IGNORED_KEYS,
  highlighted: [],
  stop: [],
  listing: { values: ({ props }) => [props.item], moved: diffListings },
})

export const optionIdOf = (id: string, key: string) => `${id}-option-${idFragment(key)}`

/**
 * The place of a row among all, where only some of them are rendered. The number in its `code` comes first: while rows are
 * registering the engine counts too few, and a row only hears when its code changes.
 */
export const positionAttrs = (index: number | undefined, listbox: CollectionEngine, code?: string): Attributes =>
  index === undefined
    ? {}
    : { 'aria-posinset': `${index + 1}`, 'aria-setsize': code?.match(/\d+/)?.[0] ?? `${listbox.count()}` }

interface ItemView {
  id: string
  key: string
  props: ItemMeta
  api: ListApi
}

const flag = (on: boolean) => (on ? '' : null)

/** What often changes about a row: see `rowUpdates`. */
export const ITEM_LIVE_NAMES = [
  ...['hidden', 'aria-selected', 'data-selected', 'data-highlighted', 'aria-posinset', 'aria-setsize'],
]

export function itemLiveAttrs(
  { highlighted, listing }: ListState,
  { key, props, api }: Omit<ItemView, 'id'>,
  selected: boolean,
): Attributes {
  const { listbox } = api.internal
  const code = listing.get(key)
  const isShown = code === undefined ? listbox.matches(key, props) : !code.startsWith('-')
  return {
    hidden: flag(!isShown),
    'aria-selected': selected ? 'true' : 'false',
    'data-selected': flag(selected),
    'data-highlighted': flag(highlighted === key),
    ...positionAttrs(props.index, listbox, code),
  }
}

/** What else all rows say of themselves. */
export const itemAttrs = ({ id, key }: ItemView, disabled: boolean): Attributes => ({
  id: optionIdOf(id, key),
  'aria-disabled': disabled ? 'true' : null,
  'data-disabled': flag(disabled),
})

/** Tells the engine of a row for as long as its element is there. */
export const registerItem = (el: HTMLElement, part: PartRecord<Loose, ListApi>): Cleanup =>
  part.api.internal.listbox.register(part.key, el, () => part.props)

/** The same, for lists that name what is chosen elsewhere: a chosen row brings its label. */
export function bindItem(el: HTMLElement, part: PartRecord<Loose, ListApi>): Cleanup {
  const release = registerItem(el, part)
  const { selection } = part.api.internal
  if (selection?.isSelected(part.key, part.props.value)) selection.queueLabels()
  return release
}

/** There while its row is chosen. */
export const itemIndicatorSlot = slot({
  props: { item: { kind: 'string', from: 'item.value', required: true }, keepMounted: 'boolean', id: 'string' },
  selects: insideItemSelects,
  state: (_, { props, api }) => ({ selected: isChosen(api, props.item) }),
  attrs: (_, { props, api }) => ({ 'aria-hidden': 'true', 'data-selected': flag(isChosen(api, props.item)) }),
  present: (_, { props, api }) => Boolean(props.keepMounted) || isChosen(api, props.item),
  bind: (el, { props, api }) => (isChosen(api, props.item) ? startEnterTransition(el) : undefined),
})

const isChosen = ({ internal: { selection, listbox } }: ListApi, key = '') =>
  Boolean(selection?.isSelected(key, listbox.valueOf(key)))

// Groups -----------------------------------------------------------------------------------------------------------------

const groupLabelId = (id: string, group = '') => `${id}-group-${idFragment(group)}`

export const groupLabelledBy = ({ groupLabels }: Pick<ListState, 'groupLabels'>, id: string, key: string) =>
  groupLabels.includes(key) ? groupLabelId(id, key) : null

/** Goes with the last of its rows. */
export const groupSlot = slot({
  props: { id: 'id' },
  role: 'group',
  attrs: (state, { id, key, api }) => ({
    'aria-labelledby': groupLabelledBy(state, id, key),
    hidden: flag(!api.internal.listbox.groupMatches(key)),
  }),
  direct: directAttrs(['hidden']),
})

export const groupLabelSlot = slot({
  props: {
    id: { kind: 'string', from: 'group.id', required: true },
    group: { kind: 'string', from: 'group.id', required: true },
  },
  attrs: (_, { id, props }) => ({ id: groupLabelId(id, props.group) }),
  bind: (_, { store, props }) => pushStoreListEntry(store, 'groupLabels', props.group),
})

/** Parts nothing from nothing while rows between are hidden. */
export const separatorSlot = slot({
  role: 'none',
  attrs: ({ items }, { api }) => ({
    'aria-hidden': 'true',
    hidden: flag(!items && Boolean(api.internal.filterQuery?.().trim())),
  }),
  direct: directAttrs(['hidden']),
})

// What is said about the list --------------------------------------------------------------------------------------------

/**
 * Keeps the children out of the document until the list is empty, so that a screen reader hears them when they come. Not
 * for children that React has rendered: it would look for them where they were.
 */
export function stashUnlessEmpty(
  el: HTMLElement,
  isEmpty: () => boolean,
  subscribe: (listener: () => void) => Cleanup,
): Cleanup {
  const stash = el.ownerDocument.createDocumentFragment()
  const update = () => {
    if (isEmpty()) el.append(stash)
    else stash.append(...el.childNodes)
  }
  update()
  const stop = subscribe(update)
  return () => {
    stop()
    el.append(stash)
  }
}

const spoken: Attributes = { 'aria-live': 'polite', 'aria-atomic': 'true' }

export const emptySlot = slot({
  props: { stash: 'boolean' },
  role: 'status',
  state: (state, { api }) => ({
    loading: state.status === 'loading',
    empty: api.internal.isEmpty?.(state) ?? false,
    query: state.query,
  }),
  attrs: (state, { api }) => ({
    ...spoken,
    'data-empty': flag(api.internal.isEmpty?.(state) ?? false),
    'data-loading': flag(state.status === 'loading'),
  }),
  bind(el, { props, api, store }) {
    if (!props.stash) return undefined
    const isEmpty = () => api.internal.isEmpty?.(store.get()) ?? false
    return stashUnlessEmpty(el, isEmpty, (listener) => store.subscribe(listener))
  },
})

/** While it is there, nothing else tells how many rows were found. */
export const statusSlot = slot({
  role: 'status',
  state: ({ status }, { api }) => ({ status, loading: status === 'loading', count: api.internal.listbox.count() }),
  attrs: ({ status }) => ({ ...spoken, 'data-loading': flag(status === 'loading') }),
})

export const arrowSlot = slot({
  state: ({ open }) => ({ open }),
  attrs: ({ open }) => ({ 'aria-hidden': 'true', ...openStateAttrs(open) }),
  bind: (_, { api }) => api.internal.popup?.checkPlacement(),
})

// Presses ----------------------------------------------------------------------------------------------------------------

export const TEXT_ENTRY_SELECTOR = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'

/** A press on a row leaves the focus, and with it the caret, in the field. */
export function keepFocusOnPress(event: Event, { el }: Pick<PartBinding, 'el'>): void {
  const field = event.target instanceof Element && event.target.closest(TEXT_ENTRY_SELECTOR)
  if (!field || field.contains(el)) event.preventDefault()
}
