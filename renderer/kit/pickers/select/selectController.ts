/** How a select opens, chooses and closes. Its keys and presses are beside this file. */
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import type { Loose, PopupOpener, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { formatValueLabels, type ValueLabelsOptions } from '#renderer/kit/collection/valueLabels.ts'
import { openerOfEvent } from '#renderer/kit/overlay/behaviors.ts'
import { createPopupList, type Details, isVirtualClick } from '#renderer/kit/pickers/popupList/createPopupList.ts'
import { SELECT_POPUP_PRESET } from '#renderer/kit/popup/presets.ts'
import { wirePopup } from '#renderer/kit/popup/wirePopup.ts'
import { alignItemWithTrigger } from './alignItem.ts'
import { createSelectKeys, type FirstHighlight } from './selectKeys.ts'
import { createSelectPress } from './selectPress.ts'
import type { SelectOptions, SelectState } from './selectState.ts'

export type SelectApi = ReturnType<typeof createSelectController>

export function createSelectController(ctx: PrimitiveContext<SelectOptions, SelectState>) {
  const { store, options } = ctx
  const searchElement = () => ctx.element('input')
  // Empty unless the popup is mounted and a field has made the select searchable, so text left in
  // the store never filters a list that has no field to show it.
  const filterQuery = () => (store.get().mounted && store.get().searchable ? store.get().query : '')

  const list = createPopupList(ctx as Loose, {
    // With a field, focus stays there and the highlight is only virtual. The exception is
    // focusInList, set when the select opens, which gives the rows real focus although a field
    // exists.
    focus: () => (store.get().searchable && !store.get().focusInList ? 'virtual' : 'real'),
    filter: () => (store.get().searchable ? (options().filter ?? 'contains') : false),
    query: filterQuery,
    // A query of nothing but spaces counts as no query here, because it is trimmed first.
    showEmpty: () => store.get().searchable && store.get().mounted && !store.get().query.trim(),
    inputs: () => [store.get().searchable],
    announces: () => store.get().searchable,
  })
  const { listbox, selection, set, changeValue, contentElement, isVirtual } = list

  // Opening and closing --------------------------------------------------------------------------------------------------

  let first: FirstHighlight = 'selected'
  // Written by the open rule before it commits, then read by onShow and by the alignment, so it
  // must be set before the popup shows.
  let opener: PopupOpener = 'imperative'

  const wired = wirePopup(ctx, {
    preset: SELECT_POPUP_PRESET,
    rules: ({ control }) => ({
      open({ event, by, focus }, commit) {
        // Refusing comes first, so a disabled select changes neither the starting row, the opener
        // nor the store.
        if (list.isDisabled()) return false
        first = (focus as FirstHighlight | undefined) ?? 'selected'
        const focusInList = isVirtualClick(event)
        store.set({ focusInList })
        // A virtual click counts as the keyboard whatever the caller says. Otherwise the caller's
        // own word wins, and the event is consulted last.
        opener = focusInList ? 'keyboard' : (by ?? openerOfEvent(event))
        return commit(opener)
      },
      dismiss(reason, request) {
        if (reason !== 'focus-out') {
          control.hide({ ...request, reason })
          return
        }
        // When focus leaves, the trigger is focused quietly here, and hide is told not to move
        // focus itself. For other reasons hide gets the request as it came.
        const trigger = wired.internal.triggerElement()
        if (trigger) focusQuietly(trigger)
        control.hide({ ...request, reason, focus: false })
      },
      onShow: () => list.trackModality(opener),
      onOpenChange(open) {
        if (open) return
        alignment.forget()
        listbox.resetTyping()
        first = 'selected'
        store.set({ highlighted: null })
      },
      onOpenChangeComplete(open, result) {
        if (open) return
        store.set({ focusInList: false })
        // The query is kept until closing is complete. Clearing it in onOpenChange would change
        // the filter, and so the rows, of a popup that may still be on screen.
        if (store.get().query) set('query', '', { reason: result?.reason ?? 'imperative' })
      },
    }),
  })
  const { triggerElement, control } = wired.internal
  // The rules above name alignment and wired before either exists. That holds because their bodies
  // run only once the popup opens or closes, after this function has finished its setup.
  const alignment = alignItemWithTrigger({
    trigger: triggerElement,
    // Takes the first chosen row that is in the page. With a and b chosen and only b rendered, the
    // popup aligns to b.
    item: () =>
      selection
        .keys()
        .map(listbox.element)
        .find((el) => el?.isConnected),
    applies: () => opener !== 'touch',
  })

  // Picks the starting row, highlights it and returns the element to focus. With enabled rows a, b
  // and c and b chosen, 'selected' gives b, 'first' gives a and 'last' gives c. A chosen row that
  // is disabled is not among the candidates, so a is used instead. With no row or no field
  // element, the content itself is returned.
  function initialFocus(): HTMLElement | null {
    const rows = listbox.entries().filter((entry) => !entry.disabled)
    const chosen = rows.find(({ key, value }) => selection.isSelected(key, value))
    const row = first === 'last' ? rows.at(-1) : first === 'first' ? rows[0] : (chosen ?? rows[0])
    // The request is good for one opening only.
    first = 'selected'
    if (row) listbox.highlight(row.key, { focus: false })
    const el = isVirtual() ? searchElement() : row && listbox.element(row.key)
    return el ?? contentElement()
  }

  // Choosing ---------------------------------------------------------------------------------------------------------------

  function choose(key: string, event?: Event) {
    const entry = listbox.entry(key)
    // A key without an entry, a disabled row or a select that can't be edited ends here, so
    // callers need not check first.
    if (!entry || entry.disabled || !list.isEditable()) return
    listbox.remember(key, entry.label, entry.value, entry.keywords, entry.group)
    const details = { reason: 'item-press', event }
    if (store.get().multiple) {
      // With several choices the row is toggled and the list stays open. A single choice closes it
      // and asks for focus to return.
      changeValue(selection.toggled(key, entry.value), details)
    } else {
      changeValue(entry.value, details)
      control.hide({ ...details, focus: true })
    }
  }

  // Searching --------------------------------------------------------------------------------------------------------------

  const setQuery = (query: string, { reason = 'imperative', event }: Details = {}): boolean =>
    set('query', query, { reason, event })

  let query = filterQuery()
  ctx.onDestroy(
    store.subscribe(() => {
      // The store reports every change, so only a change of the effective query goes on. The new
      // query is kept before highlighting, so a store change made by the highlight stops at this
      // check.
      if (filterQuery() === query) return
      query = filterQuery()
      const key = listbox.firstEnabled()
      if (store.get().open && key !== store.get().highlighted) listbox.highlight(key, { focus: false })
    }),
  )

  // The key and press handlers receive this object whole, so what they call must be in it. Where
  // names collide, the later spread or member wins.
  const internal = {
    ...wired.internal,
    ...list,
    filterQuery,
    matchQuery: filterQuery,
    // Undefined when the filter is a function or false, since only a named mode can be told to
    // others.
    matchMode: () => {
      const { filter = 'contains' } = options()
      return store.get().searchable && typeof filter === 'string' ? filter : undefined
    },
    choose,
    initialFocus,
    alignedAnchor: alignment.anchor,
    searchElement,
    controlElement: triggerElement,
    formElement: () => ctx.element('form-input', ''),
    arrowElement: () => ctx.element('arrow'),
    typed: (event: Event) => void setQuery((event.target as HTMLInputElement).value, { reason: 'input-change', event }),
    valueText: (given: ValueLabelsOptions) => formatValueLabels(selection.labels(), given),
    reset: () => void changeValue(store.get().initial, { reason: 'reset' }),
    autofill(text: string) {
      const isText = (other: string) => other.toLowerCase() === text.toLowerCase()
      // Ignores case and accepts a row's key or its label, so "FRANCE" finds the row labelled
      // "France". With no match, or with several choices allowed, the value stays as it is.
      const found = listbox.entries().find(({ key, label }) => isText(key) || isText(label))
      if (found && !store.get().multiple) changeValue(found.value, { reason: 'item-press' })
    },
  }

  return {
    ...wired,
    getValue: () => store.get().value,
    setValue: changeValue,
    clear: (details?: Details) => changeValue(selection.empty(), details),
    getQuery: () => store.get().query,
    setQuery,
    internal: { ...internal, ...createSelectKeys(store, internal), ...createSelectPress(store, internal) },
  }
}
