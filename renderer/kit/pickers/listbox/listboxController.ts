/** How a listbox answers keys, presses and the focus. Its rows have the focus themselves, one after the other. */
import { modalityOfEvent } from '#renderer/kit/core/focus/modality.ts'
import { activeElementDeep, isRtlElement } from '#renderer/kit/core/page/dom.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { sameValue } from '#renderer/kit/core/state/equality.ts'
import type { ChangeDetails, ChangeReason, Loose, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { createCollectionEngine } from '#renderer/kit/collection/engine.ts'
import type { Listing } from '#renderer/kit/collection/rows.ts'
import { dispatchInputAndChange, type FormState, isDisabledState } from '#renderer/kit/collection/forms.ts'
import { type CollectionEntry, type CollectionItem, itemKeyOf } from '#renderer/kit/collection/items.ts'
import { deriveListing } from '#renderer/kit/collection/listing.ts'
import { clickLink } from '#renderer/kit/collection/listKeys.ts'
import { EVERYTHING_MATCHES } from '#renderer/kit/collection/matching.ts'
import { arrowKeyStep, firstValueLatch } from '#renderer/kit/collection/navigation.ts'
import { oncePerTask } from '#renderer/kit/collection/once.ts'
import { scrollIntoNearestView } from '#renderer/kit/collection/scrolling.ts'
import {
  createSelectionController,
  type SelectionOptions,
  type SelectionState,
} from '#renderer/kit/collection/selection.ts'
import { isTypeaheadKey } from '#renderer/kit/overlay/typeahead.ts'
import { rangeSelection } from './rangeSelection.ts'

/**
 * Settings reach the controller by two routes. `loop` and `onHighlight` are read from `options()`
 * at the moment of use, while those such as `activation`, `deselectable` and `keepInView` are read
 * from the store, where their defaults are already filled in.
 */
export interface ListboxOptions extends SelectionOptions {
  onValueChange?(value: Loose, details: ChangeDetails): void
  /** Whether moving the focus chooses too. With several values it doesn't unless asked to. */
  activation?: 'automatic' | 'manual'
  /** A press on the chosen row takes the choice back. */
  deselectable?: boolean
  orientation?: 'vertical' | 'horizontal'
  /** Goes round at the ends. */
  loop?: boolean
  /** False: the page scrolls to the row with the focus itself. */
  keepInView?: boolean
  items?: readonly CollectionItem[]
  onHighlight?(value: Loose, details: { index: number; event?: Event }): void
  disabled?: boolean
  readOnly?: boolean
  required?: boolean
  name?: string
  form?: string
  controller?: object | null
}

/**
 * `highlighted` goes back to null when the focus leaves the list, but `stop` stays, so that Tab
 * finds its way back to a row.
 */
export interface ListboxState extends SelectionState, FormState {
  /** The row that has the focus. */
  highlighted: string | null
  /** The row that Tab reaches. */
  stop: string | null
  listing: Listing
  /** Rises when rows that the page renders come or go, so that `listing` follows. */
  mounts: number
  formDisabled: boolean
  groupLabels: readonly string[]
  items: readonly CollectionItem[] | undefined
  /** "automatic": moving the focus chooses too. */
  activation: string
  deselectable: boolean
  orientation: 'vertical' | 'horizontal'
  keepInView: boolean
  name?: string
  form?: string
}

export type ListboxApi = ReturnType<typeof createListboxController>

type Details = Partial<ChangeReason>

export function createListboxController(ctx: PrimitiveContext<ListboxOptions, ListboxState>) {
  const { store, options } = ctx
  const set = createControlledSetter(ctx)
  const root = () => ctx.element('root', '')
  const formElement = () => ctx.element('form-input', '')
  const isDisabled = () => isDisabledState(store.get())
  const toKey = (value: Loose) => itemKeyOf(value, options().itemToValue)

  /** Whether the focus is inside. */
  let active = false
  // Outlives the focus, so that Tab comes back to the row last used. It is dropped when the page
  // gives another value while the focus is elsewhere.
  let lastFocused: string | null = null
  const queueStop = oncePerTask(() => updateStop())
  const queueMounts = oncePerTask(() => store.set({ mounts: store.get().mounts + 1 }))

  const listbox = createCollectionEngine(
    {
      store,
      focus: 'real',
      items: () => store.get().items,
      toKey,
      filter: () => false,
      query: () => '',
      loop: () => options().loop ?? true,
      skipDisabled: true,
      active: () => active,
      container: root,
      keepInView: () => store.get().keepInView,
      // The Tab row is worked out again in either case. `mounts` only counts when the page gave no
      // `items`, since then the rendered rows are all there is to list.
      onRegister() {
        queueStop()
        if (!store.get().items) queueMounts()
      },
      onHighlight: (key, index, event) =>
        options().onHighlight?.(key === null ? null : listbox.valueOf(key), { index, event }),
    },
    EVERYTHING_MATCHES,
  )
  const selection = createSelectionController<SelectionOptions, ListboxState>({ store, options, listbox, toKey })
  deriveListing({ store }, listbox, {
    entry: (key, value) => (selection.isSelected(key, value) ? 's' : ''),
    inputs: () => [store.get().value],
  })

  // The row that Tab reaches ---------------------------------------------------------------------------------------------

  const isFirstClaim = firstValueLatch<string>()
  // The row that said it was the Tab row while `stop` was still null. `updateStop` needs it to
  // take that place away again.
  let claimed: string | null = null
  let wasShown = false

  // Rows may already have drawn themselves by `claim` while `stop` was null. If "b" claimed and
  // `findStop` answers "a", the store goes from null to "b" and then to "a", so "b" sees itself
  // lose the place. Going straight from null to "a" would never name "b", and two rows could keep
  // tabindex 0.
  function updateStop() {
    const stop = findStop()
    // The row that had claimed the place must hear that it is another's.
    if (store.get().stop === null && claimed !== null) store.set({ stop: claimed })
    store.set({ stop })
    const el = stop === null ? undefined : listbox.element(stop)
    // Waits until the row is really in the page, then lets the first scroll happen at most once.
    // Later changes of the Tab row don't move the list.
    if (wasShown || !el?.isConnected) return
    wasShown = true
    if (selection.keys().length && store.get().keepInView) scrollIntoNearestView(el, root())
  }

  // Tries in turn the row focused last, the row that holds the focus under a new key, the first
  // chosen row that is enabled, the first enabled one, and the first of all. With a disabled, b
  // and c enabled and c chosen, it answers c; with nothing chosen, b; with all disabled, a; with
  // no rows, null.
  function findStop(): string | null {
    const all = listbox.entries()
    if (all.some(({ key }) => key === lastFocused)) return lastFocused
    const focused = focusedKey(all)
    if (focused !== undefined) {
      // The row with the focus has got another key.
      if (lastFocused !== null && store.get().highlighted === lastFocused) store.set({ highlighted: focused })
      return (lastFocused = focused)
    }
    const enabled = all.filter(({ disabled }) => !disabled)
    const chosen = enabled.find(({ key, value }) => selection.isSelected(key, value))
    return (chosen ?? enabled[0] ?? all[0])?.key ?? null
  }

  // Compares elements and not keys, which is how a row is still recognised when its key has
  // changed under the focus.
  function focusedKey(all: readonly CollectionEntry[]): string | undefined {
    const focused = activeElementDeep(document)
    if (!focused || !root()?.contains(focused)) return undefined
    return all.find(({ key }) => listbox.element(key) === focused)?.key
  }

  /** Before the list is known, the first chosen row is the one, else the first that can be used. */
  function claim(key: string, { selected, disabled }: { selected: boolean; disabled: boolean }): boolean {
    const { stop } = store.get()
    // Once the stop is known this is a plain comparison. Before that, the first row to pass the
    // test below holds the claim. A chosen row passes even if it is disabled, whereas `findStop`
    // prefers an enabled one, so the claim can still be overruled.
    if (stop !== null) return stop === key
    const isFirst = isFirstClaim(key, selection.keys().length ? selected : !disabled)
    if (isFirst) claimed = key
    return isFirst
  }

  // Focus ----------------------------------------------------------------------------------------------------------------

  function focused(key: string) {
    active = true
    lastFocused = key
    store.set({ highlighted: key, stop: key })
  }

  // The stop may not be worked out yet when this is called early, so it is done here at once. An
  // empty list leaves the focus where it is.
  function focusStop() {
    if (store.get().stop === null) updateStop()
    const { stop } = store.get()
    if (stop !== null) listbox.element(stop)?.focus({ preventScroll: true })
  }

  /** The focus may be on its way from one row to the next, or to one that is about to be drawn. */
  function blurred({ target }: FocusEvent) {
    // Two rounds of microtasks let work that was queued in the meantime, such as drawing the next
    // row, finish first. If the old row has left the page or the focus is inside again, `active`
    // and `highlighted` stay, and `findStop` can pick up from them.
    queueMicrotask(() =>
      queueMicrotask(() => {
        const el = target as HTMLElement
        if (!el.isConnected || root()?.contains(activeElementDeep(el.ownerDocument))) return
        active = false
        store.set({ highlighted: null })
      }),
    )
  }

  // Value ----------------------------------------------------------------------------------------------------------------

  /** What the list itself has chosen last, to tell it from what the page gives it. */
  let own: readonly string[] | null = null

  function changeValue(value: Loose, { reason = 'imperative', event }: Details = {}): boolean {
    // Read-only lets only a reset through; a disabled list refuses even that.
    if (isDisabled() || (store.get().readOnly && reason !== 'reset')) return false
    const before = own
    // Noted before `set`, because the store's subscriber may already run inside it and must be
    // able to tell this change from one by the page. A change that was refused puts the former
    // note back. Input and change events follow only a change that was made, and not a reset.
    own = selection.keysOf(value)
    const changed = set('value', value, { reason, event })
    if (!changed) own = before
    else if (reason !== 'reset') dispatchInputAndChange(formElement())
    return changed
  }

  let value = store.get().value
  ctx.onDestroy(
    store.subscribe(() => {
      const now = store.get().value
      if (sameValue(now, value)) return
      value = now
      const keys = selection.keys()
      // After a change of the list's own the anchor stays, so the next Shift step continues the
      // same range. A value from the page, or an empty choice, ends the range. If the focus is
      // outside too, forgetting `lastFocused` lets Tab go to the newly chosen row.
      const isOwn = sameValue(own, keys)
      if (!isOwn || !keys.length) range.resetAnchor()
      if (!isOwn && !active) lastFocused = null
      own = null
      queueStop()
    }),
  )

  // An unknown key gives undefined, which isn't false, so missing rows are refused just like
  // disabled ones.
  const isSelectable = (key: string) => listbox.entry(key)?.disabled === false

  const range = rangeSelection<ChangeReason>({
    chosen: selection.keys,
    // Turns keys back into values. Those chosen already keep the value they have, since a chosen
    // value need not have a row in the list: with x chosen but not listed, toggling a gives [x,
    // a], x from the selection and a from its row.
    choose(keys, details) {
      const chosen = new Map(selection.values().map((each) => [toKey(each), each]))
      return changeValue(
        keys.map((key) => (chosen.has(key) ? chosen.get(key) : listbox.valueOf(key))),
        details,
      )
    },
    order: () => listbox.entries().map(({ key }) => key),
    selectable: isSelectable,
  })

  /** Only who presses the chosen row again wants to be rid of it. */
  function choose(key: string, details: ChangeReason) {
    if (!isSelectable(key)) return
    const entry = listbox.entry(key)!
    if (!selection.isSelected(key, entry.value)) changeValue(entry.value, details)
    else if (store.get().deselectable && details.reason === 'item-press') changeValue(null, details)
  }

  const pick = (key: string, details: ChangeReason) =>
    store.get().multiple ? range.replace(key, details) : choose(key, details)

  // Keys and presses -----------------------------------------------------------------------------------------------------

  const isAutomatic = () => store.get().activation === 'automatic'

  // Shift stretches the range from its anchor each time anew. In an automatic list with b as
  // anchor, Shift+Down twice chooses b, c and then b, c, d; Shift+Up goes back to b, c. Control or
  // Meta without Shift moves the focus and leaves the choice alone.
  function moveTo(key: string, event: KeyboardEvent, from: string | null) {
    const { multiple } = store.get()
    const details = { reason: 'list-navigation', event }
    const holdsControl = event.ctrlKey || event.metaKey
    event.preventDefault()
    if (key !== from || store.get().highlighted === null) listbox.highlight(key, { event })
    if (event.shiftKey && multiple) range.extend(key, { from, additive: !isAutomatic() || holdsControl }, details)
    else if (isAutomatic() && !holdsControl) pick(key, details)
  }

  // When nothing matches, the event stays untouched and false is returned, so that `onKeyDown` can
  // still use a space as a press.
  function findByLetter(event: KeyboardEvent, from: string | null): boolean {
    const found = listbox.search(event.key, from)
    if (!found) return false
    event.preventDefault()
    listbox.highlight(found.key, { event })
    if (isAutomatic()) pick(found.key, { reason: 'list-navigation', event })
    return true
  }

  // Enter follows a link in the row and then chooses nothing, while the space bar always goes on
  // to the choice. Passing the row as `from` means that Shift without an earlier anchor takes just
  // this row.
  function activate(key: string, event: KeyboardEvent) {
    event.preventDefault()
    if (event.key === 'Enter' && clickLink(listbox.element(key))) return
    const details = { reason: 'item-press', event }
    const toggles = !isAutomatic() || event.ctrlKey || event.metaKey
    if (!store.get().multiple) choose(key, details)
    else if (event.shiftKey) range.extend(key, { from: key, additive: toggles }, details)
    else if (toggles) range.toggle(key, details)
    else range.replace(key, details)
  }

  function onKeyDown(event: KeyboardEvent, el: HTMLElement) {
    if (isDisabled() || event.altKey) return
    const { highlighted, stop, multiple, orientation } = store.get()
    const from = highlighted ?? stop
    const holdsControl = event.ctrlKey || event.metaKey
    if (holdsControl && !event.shiftKey && event.key.toLowerCase() === 'a') {
      // With a single value the event is left to the browser, which may do its own "select all".
      if (!multiple) return
      event.preventDefault()
      range.toggleAll({ reason: 'list-navigation', event })
      return
    }
    const step = arrowKeyStep(event.key, orientation, isRtlElement(el))
    if (step !== undefined) {
      // A range must not go round the end. With five rows and the anchor on the fourth, Shift+Down
      // from the fifth would land on the first and suddenly choose rows one to four.
      const target = listbox.stepKey(step, event.shiftKey && multiple ? { loop: false } : {})
      if (target !== null) moveTo(target, event, from)
    } else if (event.key === ' ' || event.key === 'Enter') {
      // In the middle of a typed word a space is first tried as its next letter, so labels of
      // several words can be found. Only if that fails does it count as a press.
      if (event.key === ' ' && listbox.typing()) {
        if (findByLetter(event, from)) return
        listbox.resetTyping()
      }
      if (from !== null) activate(from, event)
    } else if (isTypeaheadKey(event)) findByLetter(event, from)
  }

  function press(key: string, event?: MouseEvent) {
    if (isDisabled()) return
    const el = listbox.element(key)
    // The focus comes first, so that the pressed row is also the Tab row and the start for the
    // next arrow key, even when the press itself didn't bring the focus.
    if (el && activeElementDeep(el.ownerDocument) !== el) el.focus({ preventScroll: true })
    const details = { reason: 'item-press', event }
    if (!store.get().multiple) {
      choose(key, details)
      return
    }
    // A finger has no keys to hold: each touch takes one more or gives it back.
    const precise = event && !['touch', 'virtual'].includes(modalityOfEvent(event))
    const toggles = !isAutomatic() || Boolean(event?.ctrlKey || event?.metaKey)
    if (precise && event.shiftKey) range.extend(key, { from: key, additive: toggles }, details)
    else if (!precise || toggles) range.toggle(key, details)
    else range.replace(key, details)
  }

  // With `items` the rows are known before any is drawn, so `claim` can compare from the start.
  // Otherwise the stop waits until rows register.
  if (store.get().items) store.set({ stop: findStop() })

  return {
    getValue: () => store.get().value,
    setValue: changeValue,
    clear: (details?: Details) => changeValue(selection.empty(), details),
    /** Adds what can be chosen and isn't yet. */
    selectAll(details?: Details): boolean {
      if (!store.get().multiple) return false
      // What is chosen keeps its place and the rest follows in list order: with c chosen and a, b
      // (disabled), c, d listed, the result is c, a, d.
      const missing = listbox
        .entries()
        .filter((entry) => !entry.disabled && !selection.isSelected(entry.key, entry.value))
      if (!missing.length) return false
      return changeValue([...selection.values(), ...missing.map((entry) => entry.value)], details)
    },
    focus: focusStop,
    internal: {
      listbox,
      selection,
      keyOf: toKey,
      focused,
      focusStop,
      blurred,
      onKeyDown,
      press,
      claim,
      isDisabled,
      serialized: selection.keys,
      controlElement: root,
      formElement,
      reset: () => void changeValue(store.get().initial, { reason: 'reset' }),
      setFormDisabled: (formDisabled: boolean) => store.set({ formDisabled }),
      /** Takes over a value without telling anybody. */
      adoptValue: (given: Loose) => store.set({ value: given }),
      // Takes the first row whose key or label equals the text in any letter case, so "PLAN" finds
      // the label "Plan". Text that matches no row changes nothing.
      autofill(text: string) {
        if (store.get().multiple) return
        const isText = (other: string) => other.toLowerCase() === text.toLowerCase()
        const found = listbox.entries().find(({ key, label }) => isText(key) || isText(label))
        if (found) choose(found.key, { reason: 'item-press' })
      },
    },
  }
}
