/** The keys of a combobox. The field keeps the focus and leads the highlight through the list. */
import { isApplePlatform } from '#renderer/kit/core/page/dom.ts'
import type { Loose, PopupOpener, PrimitiveStore } from '#renderer/kit/core/types.ts'
import { clickLink, handleListKeyDown } from '#renderer/kit/collection/listKeys.ts'
import { listNavigationStep } from '#renderer/kit/collection/navigation.ts'
import { foldKey } from '#renderer/kit/overlay/folding.ts'
import type { Details, PopupList } from '#renderer/kit/pickers/popupList/createPopupList.ts'
import type { ComboboxOptions, ComboboxState } from './comboboxState.ts'

/**
 * The controller passes its internal object in here. Naming just what the keys use avoids an
 * import of the controller, which already imports this module.
 */
interface KeyNeeds extends Pick<PopupList, 'listbox' | 'selection'> {
  show(by: PopupOpener, details: Details): void
  hide(details: Details): boolean
  startAt(row: 'first' | 'last'): void
  choose(key: string, event: Event): void
  commitCustomValue(event: Event): void
  remove(value: Loose, event: Event): void
  inputElement(): HTMLElement | null
}

export function createComboboxKeyboard(
  store: PrimitiveStore<ComboboxState>,
  options: () => ComboboxOptions,
  needs: KeyNeeds,
) {
  const { listbox, selection, show, hide, startAt, choose, commitCustomValue, remove, inputElement } = needs

  // The start row must be set before show, because the opening uses it up. Null asks for no row,
  // as Alt+ArrowDown does.
  function openAt(row: 'first' | 'last' | null, event: KeyboardEvent) {
    event.preventDefault()
    if (row) startAt(row)
    show('keyboard', { event })
  }

  /** Takes the highlighted row; else the one whose whole name was typed; else the text itself, where that is allowed. */
  function enter(event: KeyboardEvent) {
    const { highlighted, query, multiple } = store.get()
    // Prevented before any branch, so Enter in an open list doesn't submit a form even when
    // nothing matches.
    event.preventDefault()
    if (highlighted !== null) {
      if (!clickLink(listbox.element(highlighted))) choose(highlighted, event)
      return
    }
    const typed = foldKey(query)
    // An empty text matches no row, so one with an empty label can't be taken by it.
    const named = typed ? listbox.entries().find(({ label }) => foldKey(label) === typed) : undefined
    if (named) choose(named.key, event)
    else if (options().allowCustomValue) {
      commitCustomValue(event)
      // A single choice closes the list within choose; commitCustomValue leaves that to its
      // caller.
      if (!multiple) hide({ reason: 'item-press', event })
    }
  }

  function onInputKeyDown(event: KeyboardEvent) {
    const { open, multiple } = store.get()
    const { key, altKey } = event
    // Undefined for keys that don't navigate. On a closed list only a step of 1 or -1 opens it, at
    // the first or the last row; other steps keep what the browser does.
    const step = listNavigationStep(event, isApplePlatform())
    // The Alt keys come first, or the plain steps below could take them. Reported as Escape, this
    // close can also bring back an emptied value.
    if (altKey && key === 'ArrowUp') {
      event.preventDefault()
      hide({ reason: 'escape-key', event })
    } else if (altKey && key === 'ArrowDown' && !open) openAt(null, event)
    else if (step !== undefined && open) {
      event.preventDefault()
      listbox.move(step, event)
    } else if (step === 1 || step === -1) openAt(step > 0 ? 'first' : 'last', event)
    else if (key === 'Enter' && open) enter(event)
    else if (key === 'Tab' && open) hide({ reason: 'focus-out', event })
    else if (key === 'Backspace' && multiple && selection.keys().length) {
      // With text in the field Backspace edits it as usual. In an empty field it takes the last
      // value: a and b become a.
      const { value, selectionEnd } = event.target as HTMLInputElement
      if (value || selectionEnd) return
      event.preventDefault()
      remove(selection.values().at(-1), event)
    }
  }

  /** Only while the rows have the focus: else the field hears the keys. */
  function onListKeyDown(event: KeyboardEvent) {
    const { focusInList, highlighted } = store.get()
    const input = inputElement()
    if (!focusInList || event.target === input) return
    const focusInput = () => {
      // The flag goes first, so the list is back to a virtual focus when the field receives the
      // real one.
      store.set({ focusInList: false })
      input?.focus({ preventScroll: true })
    }
    handleListKeyDown(event, { listbox, highlighted, choose, focusInput })
  }

  function onTriggerKeyDown(event: KeyboardEvent) {
    // Enter and Space need nothing here: the browser turns them into a click on a button.
    if (store.get().open || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return
    openAt(event.key === 'ArrowDown' ? 'first' : 'last', event)
  }

  return { onInputKeyDown, onListKeyDown, onTriggerKeyDown }
}
