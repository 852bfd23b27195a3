/** How the field and the list of a combobox agree: what typing, choosing, clearing and leaving do to text and value. */
import { focusQuietly, modalityOfEvent } from '#renderer/kit/core/focus/modality.ts'
import { activeElementDeep } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { CloseRequest, Loose, PopupLayer, PopupOpener, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { announceRemoval } from '#renderer/kit/collection/announceResults.ts'
import type { LabelProvider } from '#renderer/kit/collection/selection.ts'
import { matchModeOf } from '#renderer/kit/collection/matching.ts'
import { formatValueLabels, type ValueLabelsOptions } from '#renderer/kit/collection/valueLabels.ts'
import { layerContaining } from '#renderer/kit/overlay/layers.ts'
import { createPopupList, type Details, isVirtualClick } from '#renderer/kit/pickers/popupList/createPopupList.ts'
import { COMBOBOX_POPUP_PRESET } from '#renderer/kit/popup/presets.ts'
import { wirePopup } from '#renderer/kit/popup/wirePopup.ts'
import { createAutoHighlight } from './autoHighlight.ts'
import { createComboboxKeyboard } from './comboboxKeyboard.ts'
import type { ComboboxOptions, ComboboxState } from './comboboxState.ts'
import { createComboboxText } from './comboboxText.ts'

export type ListPopupController = ReturnType<typeof createListPopupController>

/** Elements that belong to the field: the focus may go to them while the list is open. */
const OWN_SLOTS = ['input', 'trigger', 'clear', 'label']

/**
 * Three helpers work over one store: list for the rows and the selection, text for what the field
 * shows, wired for opening and closing. Several callbacks name a constant declared further down,
 * as maxReached does with list and opensSheet with wired, so they may run only after it is
 * assigned.
 */
export function createListPopupController(ctx: PrimitiveContext<ComboboxOptions, ComboboxState>) {
  const { store, options } = ctx
  const inputElement = () => ctx.element('input')

  /** A text that only names what is chosen doesn't filter. */
  const filterQuery = () => {
    const { multiple, dirty, query } = store.get()
    // With Paris chosen and dirty false, the field reads Paris but the filter gets an empty
    // string, so the whole list shows. With multiple values the text never names the value, so it
    // filters whatever dirty says.
    return multiple || dirty ? query : ''
  }

  // Without a limit, or with a single value, this is never true. With maxSelected 3 it turns true
  // at the third chosen key.
  const maxReached = (): boolean => {
    const { multiple, maxSelected } = store.get()
    return multiple && maxSelected !== undefined && list.selection.keys().length >= maxSelected
  }

  const list = createPopupList(ctx as Loose, {
    focus: () => (store.get().focusInList ? 'real' : 'virtual'),
    filter: () => options().filter ?? 'contains',
    query: filterQuery,
    showEmpty: () => !store.get().query.trim(),
    // Rows already chosen stay open to a press at the limit, or nobody could take one out to make
    // room.
    blocked: ({ key, value }) => maxReached() && !list.selection.isSelected(key, value),
    code: () => (maxReached() ? 'f' : ''),
    inputs: () => [store.get().multiple, store.get().maxSelected],
    announces: () => true,
  })
  const { listbox, selection, contentElement, isEditable, changeValue } = list
  const text = createComboboxText(ctx, { keyOf: (value) => selection.keysOf(value)[0] ?? '', labelOf: listbox.labelOf })
  const automatic = createAutoHighlight(ctx, { listbox, isSelected: selection.isSelected, filterQuery })

  // Opening and closing --------------------------------------------------------------------------------------------------

  const ownsElement = (node: Node | null): boolean => {
    if (!node) return false
    for (const { slot, el } of ctx.parts()) if (OWN_SLOTS.includes(slot) && el?.contains(node)) return true
    return false
  }

  let opener: PopupOpener = 'imperative'
  /** Which row is highlighted when the list opens. */
  let first: 'first' | 'last' | null = null

  /** As a sheet, the list takes the field along: what it stands in on the page must be known before. */
  let around: PopupLayer | undefined
  const isSheet = () => store.get().presentation === 'sheet'

  /** A finger opens the sheet alone: the on-screen keyboard comes when somebody wants to type. */
  const opensSheet = (by: PopupOpener): boolean => by === 'touch' && wired.internal.presentation?.resolve() === 'sheet'

  const hasFocusInside = () => {
    const content = contentElement()
    return Boolean(content?.contains(activeElementDeep(content.ownerDocument)))
  }

  /** The field comes back from a sheet only after the close, and brings the focus itself. */
  const dismiss = (reason: string, request: CloseRequest) =>
    void control.hide({ ...request, reason, ...(isSheet() && { focus: false }) })

  const wired = wirePopup(ctx, {
    preset: COMBOBOX_POPUP_PRESET,
    // Whoever looks something up in another window finds the list and the half-typed text again.
    behavior: { blur: 'never' },
    rules: () => ({
      trigger: inputElement,
      returnFocus: false,
      parent: () => around,
      dismiss,
      onEscape: (event) => dismiss('escape-key', { event, focus: true }),
      contains: ownsElement,
      open({ event, by = 'imperative' }, commit) {
        if (!isEditable()) return false
        // A touch that brings no sheet counts as a pointer from here on.
        opener = by === 'touch' && !opensSheet(by) ? 'pointer' : by
        // Set before the commit, because initialFocus reads it to decide between a row and the
        // field. A virtual click on the field itself keeps the focus there.
        store.set({ focusInList: isVirtualClick(event) && event?.target !== inputElement() })
        return commit(opener)
      },
      close(_, commit) {
        const input = inputElement()
        if (isSheet()) {
          // A sheet hands the focus back before it commits. After a touch the field is left alone,
          // as focusing it would call up the on-screen keyboard.
          if (input && hasFocusInside() && modalityOfEvent() !== 'touch') focusQuietly(input)
          return commit()
        }
        // Taken before the commit, since onOpenChange sets focusInList to false on closing. The
        // focus moves only if the close went through; a refused one leaves it on the row.
        const inside = store.get().focusInList && hasFocusInside()
        const closed = commit()
        if (closed && inside && input) focusQuietly(input)
        return closed
      },
      onShow: () => list.trackModality(opener, () => [inputElement()].filter((el) => el !== null)),
      onOpenChange(open, result) {
        if (open) {
          around = layerContaining(inputElement())
          return
        }
        // A start row that nobody used must not leak into the next opening.
        first = null
        automatic.forget()
        store.set({ highlighted: null, focusInList: false })
        settleText(result?.reason ?? 'imperative')
      },
      onOpenChangeComplete(open) {
        // What a page has not taken over stands in the field no longer.
        if (!open) afterTask(showValue)
      },
    }),
  })
  const { control } = wired.internal
  const show = (by: PopupOpener, details: Details) => void control.show({ ...details, by })
  const hide = (details: Details) => control.hide(details)

  function showValue() {
    const { open, dirty, multiple } = store.get()
    if (!open && !dirty && !multiple) text.write(text.textOfValue(), {})
  }

  function initialFocus(): HTMLElement | null {
    const request = first
    first = null
    if (store.get().focusInList) {
      const rows = listbox.entries().filter((entry) => !listbox.disabled(entry))
      // The chosen row comes first, then the first enabled one. With no enabled row the content
      // element is returned.
      const row = rows.find(({ key, value }) => selection.isSelected(key, value)) ?? rows[0]
      if (row) listbox.highlight(row.key, { focus: false })
      return (row && listbox.element(row.key)) ?? contentElement()
    }
    const { autoHighlight } = options()
    // The setting always beats any requested row. Typing pa with autoHighlight on has set first
    // and a filter, so the automatic highlight takes over; ArrowDown on an unfiltered list ends in
    // listbox.move instead.
    if (autoHighlight === 'always') automatic.settle()
    else if (request === 'first' && autoHighlight && filterQuery()) automatic.settle(true)
    else if (request) listbox.move(request)
    if (!isSheet()) return null
    // After a touch the sheet's content takes the focus, which keeps the on-screen keyboard down.
    return modalityOfEvent() === 'touch' ? contentElement() : inputElement()
  }

  // Typing -----------------------------------------------------------------------------------------------------------------

  /** What emptying the field has cleared: Escape brings it back. */
  let cleared: { value: Loose } | null = null

  function typed(query: string, event: Event) {
    if (!isEditable()) return
    const details = { reason: 'input-change', event }
    text.write(query, details, true)
    const { multiple, value, open } = store.get()
    // The old value was read before the change. Deleting all of Paris sets the value to null and
    // keeps the old one in cleared, from where settleText can put it back on Escape. A refused
    // change stores nothing.
    if (!multiple && !query && selection.keys().length && changeValue(null, details)) cleared = { value }
    if (!open) {
      // Must precede show, because initialFocus reads the request during the opening.
      if (options().autoHighlight && query) first = 'first'
      show('keyboard', details)
    }
    automatic.settle(true)
  }

  // Unlike typing, this neither opens the list nor empties the value. It returns whether the text
  // changed.
  function setQuery(query: string, details: Details = {}): boolean {
    const changed = text.write(query, details, true)
    automatic.settle(true)
    return changed
  }

  /** A page that controls the text gives it back a moment later, and only then the rows are the right ones. */
  let query = filterQuery()
  ctx.onDestroy(
    store.subscribe(() => {
      if (filterQuery() === query) return
      // Noted before settling, so a store change made while settling finds the same query and
      // stops above.
      query = filterQuery()
      if (options().query !== undefined && store.get().dirty && store.get().open) automatic.settle(true)
    }),
  )

  // Choosing ---------------------------------------------------------------------------------------------------------------

  function choose(key: string, event?: Event) {
    const entry = listbox.find(key)
    if (!entry || listbox.disabled(entry) || !isEditable()) return
    const details = { reason: 'item-press', event }
    // Remembered before the value changes, because the text looks up its labels through
    // listbox.labelOf.
    listbox.remember(key, entry.label, entry.value, entry.keywords, entry.group)
    if (store.get().multiple) {
      // A refused change leaves the typed text as it was.
      if (!changeValue(selection.toggled(key, entry.value), details)) return
      // Kept text still filters, since filterQuery ignores dirty with multiple values.
      if (options().keepQuery || !store.get().query) store.set({ dirty: false })
      else text.write('', details)
      // With multiple values the list stays open for the next choice.
      return
    }
    const changed = text.whileChoosing(() => changeValue(entry.value, details))
    // Refused, the field names the old value again. The text is written before hide, because
    // closing runs settleText, which acts on a text that is still dirty.
    text.write(changed ? entry.label : text.textOfValue(), details)
    hide(details)
  }

  /** Makes a value of what was typed. */
  function commitCustomValue(event?: Event) {
    // Surrounding spaces are cut, and a blank text makes no value.
    const value = store.get().query.trim()
    if (!value) return
    const key = list.keyOf(value)
    const details = { reason: 'input-change', event }
    listbox.remember(key, value, value)
    if (store.get().multiple) {
      // With red chosen, typing blue gives red and blue. A duplicate or a full selection adds
      // nothing, yet the text is emptied unless keepQuery is set.
      if (!selection.isSelected(key, value) && !maxReached()) changeValue([...selection.values(), value], details)
      if (!options().keepQuery) text.write('', details)
    } else if (changeValue(value, details) || selection.isSelected(key, value)) store.set({ dirty: false })
    else text.write(text.textOfValue(), details)
  }

  /** A text that nobody has made a value of goes, and what is chosen is named again. */
  function settleText(reason: string) {
    // Used up by every close, whatever its reason, so an emptied value can't return at a later
    // Escape.
    const before = cleared
    cleared = null
    const { multiple, dirty, query } = store.get()
    if (multiple) {
      if (!options().keepQuery && query) text.write('', { reason })
      return
    }
    if (!dirty) return
    if (options().allowCustomValue && query.trim()) {
      commitCustomValue()
      return
    }
    // Only Escape restores, and only while nothing else has been chosen. The value goes first, so
    // that the next line writes its name: the field reads Paris again.
    if (before && reason === 'escape-key' && !selection.keys().length) changeValue(before.value, { reason })
    text.write(text.textOfValue(), { reason })
  }

  function remove(value: Loose, event?: Event) {
    // Read while the value is still selected, and announced only if the change is accepted.
    const label = selection.labelOf(value)
    if (!isEditable()) return
    const left = selection.without(list.keyOf(value))
    if (changeValue(left, { reason: 'remove-press', event })) announceRemoval(label, options().announcement)
  }

  function clear({ reason = 'imperative', event }: Details = {}): boolean {
    if (!isEditable()) return false
    // Asked before the change, since it also decides the result: true when a value or a text went.
    const hadValue = selection.keys().length > 0
    if (hadValue && !changeValue(selection.empty(), { reason, event })) return false
    // A deliberate clear is final: Escape must not bring the value back.
    cleared = null
    const change = { reason: reason === 'clear-press' ? reason : 'imperative', event }
    return text.write('', change) || hadValue
  }

  function reset() {
    const { initial } = store.get()
    const changed = text.whileChoosing(() => changeValue(initial, { reason: 'reset' }))
    // Refused, the value is still the old one, and so is its name.
    text.write(changed ? text.textOf(initial) : text.textOfValue(), { reason: 'reset' })
  }

  // Later entries win: a name listed here replaces the same name from list, and list replaces
  // those from wired.internal.
  const internal = {
    ...wired.internal,
    ...list,
    inputElement,
    controlElement: inputElement,
    anchorElement: inputElement,
    arrowElement: () => ctx.element('arrow'),
    ownsElement,
    filterQuery,
    matchQuery: filterQuery,
    matchMode: () => matchModeOf(options().filter ?? 'contains'),
    maxReached,
    show,
    hide,
    opensSheet,
    initialFocus,
    choose,
    commitCustomValue,
    remove,
    reset,
    onInput: (event: Event) => typed((event.target as HTMLInputElement).value, event),
    valueText: (given: ValueLabelsOptions) => formatValueLabels(selection.labels(), given),
    learnLabels(provide: LabelProvider): boolean {
      const learned = list.learnLabels(provide)
      if (learned) text.nameValue()
      return learned
    },
    /** With which row the list is to open. */
    startAt(row: 'first' | 'last') {
      first = row
    },
  }

  return {
    ...wired,
    getValue: () => store.get().value,
    setValue: changeValue,
    clear,
    getQuery: () => store.get().query,
    setQuery,
    focus: () => inputElement()?.focus(),
    internal: { ...internal, ...createComboboxKeyboard(store, options, internal) },
  }
}
