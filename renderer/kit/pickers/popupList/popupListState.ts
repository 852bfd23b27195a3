/** Options and state that select and combobox share. */
import type { ChangeDetails, Loose } from '#renderer/kit/core/types.ts'
import type { Announcement } from '#renderer/kit/collection/announceResults.ts'
import { NOTHING_LISTED } from '#renderer/kit/collection/rows.ts'
import type { FormState } from '#renderer/kit/collection/forms.ts'
import type { CollectionItem } from '#renderer/kit/collection/items.ts'
import type { ListState } from '#renderer/kit/collection/listParts.ts'
import { type CollectionFilter, parseFilterOption } from '#renderer/kit/collection/matching.ts'
import {
  initialSelection,
  type SelectionOptions,
  type SelectionState,
  syncSelection,
} from '#renderer/kit/collection/selection.ts'
import { initialPopupState, parseModalOption } from '#renderer/kit/popup/popupState.ts'
import type { PopupOptions, PopupState } from '#renderer/kit/popup/types.ts'

type SharedPopupOptions = Pick<
  PopupOptions,
  | 'open'
  | 'defaultOpen'
  | 'onOpenChange'
  | 'onOpenChangeComplete'
  | 'modal'
  | 'dismissible'
  | 'onDismissAttempt'
  | 'disabled'
  | 'presentation'
>

export interface PopupListOptions extends SharedPopupOptions, SelectionOptions {
  onValueChange?(value: Loose, details: ChangeDetails): void
  items?: readonly CollectionItem[]
  /** Suggestions, as long as nothing is typed. */
  emptyItems?: readonly CollectionItem[]
  query?: string
  defaultQuery?: string
  onQueryChange?(query: string, details: ChangeDetails): void
  filter?: CollectionFilter
  /** "loading" marks the list busy; after "error" its end can be reached again. */
  status?: string
  onLoadMore?(): void
  announcement?: Announcement
  onHighlight?(value: Loose, details: { index: number; event?: Event }): void
  /** Goes round at the ends. */
  loop?: boolean
  readOnly?: boolean
  required?: boolean
  name?: string
  form?: string
  controller?: object | null
  container?: Element | null
}

export interface PopupListState extends PopupState, SelectionState, ListState, FormState {
  query: string
  status: string
  /** The list is on the page also while it is closed, so that its rows are known. */
  prepared: boolean
  /** There is a list element of its own within the popup. */
  listed: boolean
  /** Whether there is a label; null while that isn't known. */
  labeled: boolean | null
  /** Rises when rows come or go. */
  mounts: number
  /** Whether the rows have had the time to register. */
  settled: boolean
  /** The rows themselves have the focus, for a screen reader. */
  focusInList: boolean
  formDisabled: boolean
  name?: string
  form?: string
}

export const popupListOptions = {
  value: 'string',
  defaultValue: 'string',
  onValueChange: 'callback',
  multiple: 'boolean',
  items: 'value',
  emptyItems: 'value',
  itemToValue: 'value',
  itemToLabel: 'value',
  isItemEqualToValue: 'value',
  query: 'string',
  defaultQuery: 'string',
  onQueryChange: 'callback',
  filter: parseFilterOption(['contains', 'startsWith'], 'contains'),
  status: 'string',
  onLoadMore: 'callback',
  announcement: 'value',
  onHighlight: 'callback',
  loop: 'boolean',
  open: 'boolean',
  defaultOpen: 'boolean',
  onOpenChange: 'callback',
  onOpenChangeComplete: 'callback',
  modal: parseModalOption,
  dismissible: 'boolean',
  onDismissAttempt: 'callback',
  disabled: 'boolean',
  readOnly: 'boolean',
  required: 'boolean',
  name: 'string',
  form: 'string',
  controller: 'value',
  container: 'value',
} as const

const settingsOf = ({ items, status = 'idle', name, form, disabled, readOnly, required }: PopupListOptions) => ({
  ...{ items, status, name, form },
  disabled: Boolean(disabled),
  readOnly: Boolean(readOnly),
  required: Boolean(required),
})

export const initialPopupListState = (options: PopupListOptions): PopupListState => ({
  ...initialPopupState(options),
  ...initialSelection(options),
  ...settingsOf(options),
  highlighted: null,
  query: options.query ?? options.defaultQuery ?? '',
  prepared: false,
  listed: false,
  labeled: null,
  mounts: 0,
  settled: false,
  focusInList: false,
  formDisabled: false,
  groupLabels: [],
  listing: NOTHING_LISTED,
})

export const syncPopupListOptions = (options: PopupListOptions): Partial<PopupListState> => ({
  ...syncSelection(options),
  ...settingsOf(options),
  ...(options.open !== undefined && { open: options.open }),
  ...(options.query !== undefined && { query: options.query }),
})
