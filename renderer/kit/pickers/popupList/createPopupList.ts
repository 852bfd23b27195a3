/** The rows of a list in a popup, what is chosen of them, and how that changes: the same for select and combobox. */
import { modalityOfEvent, pointerOrKeyboard, trackInputModality } from '#renderer/kit/core/focus/modality.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { onControlledOpenChange } from '#renderer/kit/core/state/derivations.ts'
import type { ChangeReason, Cleanup, Loose, PopupOpener, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { announceResults } from '#renderer/kit/collection/announceResults.ts'
import { createCollectionEngine, type EngineConfig } from '#renderer/kit/collection/engine.ts'
import { dispatchInputAndChange, isDisabledState, isLockedState } from '#renderer/kit/collection/forms.ts'
import { createHover } from '#renderer/kit/collection/hover.ts'
import { itemKeyOf } from '#renderer/kit/collection/items.ts'
import { deriveListing } from '#renderer/kit/collection/listing.ts'
import { optionIdOf } from '#renderer/kit/collection/listParts.ts'
import { createLoadMore } from '#renderer/kit/collection/loadMore.ts'
import { oncePerTask } from '#renderer/kit/collection/once.ts'
import { createSelectionController } from '#renderer/kit/collection/selection.ts'
import type { PopupListOptions, PopupListState } from './popupListState.ts'

export type Details = Partial<ChangeReason>

/**
 * The part that isn't declared here goes on to the engine unchanged: `createPopupList` takes out
 * `code`, `inputs` and `announces` and spreads the rest.
 */
interface PopupListNeeds extends Pick<EngineConfig, 'focus' | 'query' | 'filter' | 'blocked' | 'showEmpty'> {
  /** What the component has to say of a row beside that it is chosen, and what that follows from. */
  code?(key: string): string
  /**
   * Must name whatever `code` reads, or a row's entry can go stale; `value` is added by
   * `createPopupList` itself.
   */
  inputs?(): readonly unknown[]
  /** Whether a screen reader hears how many rows were found. */
  announces(): boolean
}

/** A press by a screen reader, which then expects the focus on the rows. */
export const isVirtualClick = (event?: Event | null): boolean =>
  Boolean(event?.isTrusted) && modalityOfEvent(event) === 'virtual'

export type PopupList = ReturnType<typeof createPopupList>

/**
 * Wires load-more, hover, engine, selection and announcements to one store. They refer to each
 * other through functions, because `listbox` is assigned after `loadMore` and `createHover`;
 * reading it directly in their arguments would throw.
 */
export function createPopupList(ctx: PrimitiveContext<PopupListOptions, PopupListState>, needs: PopupListNeeds) {
  const { store, options } = ctx
  const set = createControlledSetter(ctx)
  const { code = () => '', inputs = () => [], announces, ...engineNeeds } = needs
  const toKey = (value: Loose) => itemKeyOf(value, options().itemToValue)
  const contentElement = () => ctx.element('content', '')

  const loadMore = createLoadMore({
    count: () => listbox.count(),
    status: () => store.get().status,
    query: needs.query,
    onLoadMore: () => options().onLoadMore,
  })

  // A pointer over a row highlights it only while the list is open and the row is enabled. A row
  // that has the highlight already is passed over, so that moving within it doesn't report it
  // again.
  const { hover, hovering } = createHover((key, event) => {
    if (store.get().open && !listbox.isItemDisabled(key) && !hasHighlight(key)) listbox.highlight(key, { event })
  })

  const listbox = createCollectionEngine({
    ...engineNeeds,
    store,
    items: () => store.get().items,
    emptyItems: () => options().emptyItems,
    toKey,
    rank: () => typeof needs.filter() === 'function',
    // Without the option the highlight goes round: only an explicit `false` stops it at the ends.
    loop: () => options().loop ?? true,
    skipDisabled: true,
    active: () => store.get().open,
    // The rows lie in the list element if there is one within the popup, else in the popup itself,
    // which is the scroll root in both cases.
    container: () => ctx.element('list', '') ?? contentElement(),
    scrollRoot: contentElement,
    keepInView: () => !hovering(),
    onHighlight: (key, index, event) =>
      options().onHighlight?.(key === null ? null : listbox.valueOf(key), { index, event }),
    onLastReached: loadMore.reached,
    onRegister: oncePerTask(() => store.set({ mounts: store.get().mounts + 1 })),
  })

  const isVirtual = () => (typeof needs.focus === 'function' ? needs.focus() : needs.focus) === 'virtual'

  // With virtual focus the state alone decides. Otherwise the row must also be the document's
  // active element, so a row that is marked in the state but has lost the focus can be highlighted
  // again by the pointer.
  function hasHighlight(key: string): boolean {
    const el = listbox.element(key)
    return store.get().highlighted === key && (isVirtual() || el?.ownerDocument.activeElement === el)
  }

  const selection = createSelectionController({ store, options, listbox, toKey })

  deriveListing(ctx, listbox, {
    // Being chosen comes first: a chosen row is 's' whatever `code` would say, so `code` must not
    // use 's' for anything else.
    entry: (key, value) => (selection.isSelected(key, value) ? 's' : code(key)),
    inputs: () => [store.get().value, ...inputs()],
  })

  announceResults({
    store,
    onDestroy: ctx.onDestroy,
    query: needs.query,
    count: listbox.count,
    loading: () => store.get().status === 'loading',
    shown: () => store.get().open && announces(),
    silent: () => ctx.element('status') !== null,
    announcement: () => options().announcement,
  })

  // Before the list is first opened --------------------------------------------------------------------------------------

  /** Puts the list on the page, still hidden, so that its rows are known. */
  const prepare = () => store.set({ prepared: true })

  /** Chosen values may have labels that only their rows can tell. */
  function prepareForLabels() {
    // With items as data, or with `itemToLabel`, names can be had without rows, and the list
    // needn't be drawn early.
    if (store.get().items || options().itemToLabel) return
    if (selection.needsItems()) prepare()
  }

  // The last value seen, so that the many other changes of the store, such as a moving highlight,
  // don't ask for labels again.
  let { value } = store.get()
  ctx.onDestroy(
    store.subscribe(() => {
      if (store.get().value === value) return
      // Set before `prepareForLabels`, which may write to the store itself: a notification from
      // that write then finds the value unchanged and stops.
      value = store.get().value
      prepareForLabels()
    }),
  )

  // When the owner closes the list through `open`, the highlight and the focus mark are dropped,
  // while `prepared` keeps the rows on the page. Opening changes none of the three.
  onControlledOpenChange(ctx, ['highlighted', 'focusInList', 'prepared'], (open) =>
    open ? undefined : { highlighted: null, focusInList: false, prepared: true },
  )

  // Value ------------------------------------------------------------------------------------------------------------------

  const isDisabled = () => isDisabledState(store.get())

  // Returns whether the value changed. Disabled refuses every reason; read-only still lets a
  // form's reset through, which would otherwise leave the old choice standing.
  function changeValue(value: Loose, { reason = 'imperative', event }: Details = {}): boolean {
    if (isDisabled() || (store.get().readOnly && reason !== 'reset')) return false
    const changed = set('value', value, { reason, event })
    // A reset is not the person's input, so it sends no input or change event: choosing Cherry and
    // then resetting gives one pair of events, not two.
    if (changed && reason !== 'reset') dispatchInputAndChange(ctx.element('form-input', ''))
    return changed
  }

  return {
    set,
    listbox,
    loadMore,
    selection,
    hover,
    isVirtual,
    prepare,
    prepareForLabels,
    changeValue,
    isDisabled,
    isEditable: () => !isLockedState(store.get()),
    contentElement,
    keyOf: toKey,
    isSelected: selection.isSelected,
    labels: selection.labels,
    queueLabels: selection.queueLabels,
    learnLabels: selection.learn,
    serialized: selection.keys,
    // Kept apart from `disabled`, which `settingsOf` writes anew from the options at every sync
    // and would overwrite.
    setFormDisabled: (formDisabled: boolean) => store.set({ formDisabled }),
    /** Takes over a value without telling anybody. */
    adoptValue: (given: Loose) => store.set({ value: given }),
    // A count of 0 means empty only when the items are data or the rows have had time to register;
    // before that it may just be too early to tell.
    isEmpty: ({ items, settled }: PopupListState) => Boolean(items || settled) && !listbox.count(),
    itemCount: listbox.count,
    itemProps: (key: string): Loose => ctx.props('item', key),
    /** The id of the highlighted row, while a field has the focus in its place. */
    activeDescendant({ open, focusInList, highlighted }: PopupListState): string | null {
      // A row that has left the page must not be named, since its id would lead nowhere; nor is
      // one named while the rows hold the focus themselves.
      const isShown = open && !focusInList && highlighted !== null && listbox.element(highlighted)?.isConnected
      return isShown ? optionIdOf(ctx.id, highlighted) : null
    },
    /** Shows one highlight, the key's or the pointer's. */
    trackModality(opener: PopupOpener, extraRoots?: () => Iterable<HTMLElement>): Cleanup | undefined {
      const el = contentElement()
      return el ? trackInputModality(el, pointerOrKeyboard(opener), extraRoots) : undefined
    },
  }
}
