/** The keys of a select: on its closed trigger, in its open list, and in the field that searches it. */
import { isApplePlatform, isComposing } from '#renderer/kit/core/page/dom.ts'
import type { PopupController, PrimitiveStore } from '#renderer/kit/core/types.ts'
import { clickLink } from '#renderer/kit/collection/listKeys.ts'
import { listNavigationStep, type Step } from '#renderer/kit/collection/navigation.ts'
import { isTypeaheadKey } from '#renderer/kit/overlay/typeahead.ts'
import type { PopupList } from '#renderer/kit/pickers/popupList/createPopupList.ts'
import type { PopupControl } from '#renderer/kit/popup/types.ts'
import type { SelectState } from './selectState.ts'

/**
 * What the keys call beyond the popup list itself. The controller's internal object has to provide
 * all of it.
 */
interface KeyNeeds extends PopupList {
  control: PopupControl
  popup: PopupController
  choose(key: string, event: Event): void
  searchElement(): HTMLElement | null
}

/** Where the highlight is when the list opens. */
export type FirstHighlight = 'selected' | 'first' | 'last'

/** With which row the list opens. */
const OPENING_KEYS: Record<string, FirstHighlight> = {
  ArrowDown: 'selected',
  ArrowUp: 'selected',
  Home: 'first',
  End: 'last',
}

export function createSelectKeys(store: PrimitiveStore<SelectState>, needs: KeyNeeds) {
  const { control, popup, listbox, selection, prepare, changeValue, isEditable, choose, searchElement } = needs

  // Closed -----------------------------------------------------------------------------------------------------------------

  /** Chooses by letter without opening, as the browser's own selects do. Answers whether the key is used up. */
  function chooseByLetter(event: KeyboardEvent): boolean {
    // With several choices there is no single value for a letter to replace, so the key is left
    // unused.
    if (store.get().multiple || !isEditable()) return false
    // The search starts from the current choice, or from none when nothing is chosen.
    const found = listbox.search(event.key, selection.keys()[0] ?? null)
    // A letter without a match still counts as used up, while a space does not.
    if (!found) return event.key !== ' '
    listbox.remember(found.key, found.label, found.value, found.keywords, found.group)
    changeValue(found.value, { reason: 'list-navigation', event })
    return true
  }

  function onTriggerKeyDown(event: KeyboardEvent, trigger: HTMLElement) {
    // An open list has its own handler on the content, so a key is not handled twice.
    if (store.get().open) return
    const open = (focus: FirstHighlight) => {
      event.preventDefault()
      control.show({ event, by: 'keyboard', focus })
    }
    const { key } = event
    // A space in the middle of typing belongs to the search, as in "new york", so this comes
    // before the space that opens. Its default is prevented, since a space would otherwise click
    // the button.
    if (key === ' ' && listbox.typing()) {
      event.preventDefault()
      if (chooseByLetter(event)) return
    }
    const first = OPENING_KEYS[key]
    if (first) open(first)
    else if (key === 'Enter' || key === ' ') {
      // A button opens by the click that follows.
      if (trigger.localName !== 'button') open('selected')
    } else if (isTypeaheadKey(event)) {
      // The rows may not be there while the list is closed, so they are prepared before the search
      // reads them.
      prepare()
      if (chooseByLetter(event)) event.preventDefault()
    }
  }

  // Open -------------------------------------------------------------------------------------------------------------------

  /** Pages go to the ends: the list of a select is short. */
  function stepOf(event: KeyboardEvent, inField: boolean): Step | undefined {
    const { key } = event
    // In the field Home and End are not taken here, because there they move the caret. PageUp and
    // PageDown jump to the ends in either place.
    if (key === 'PageUp' || (key === 'Home' && !inField)) return 'first'
    if (key === 'PageDown' || (key === 'End' && !inField)) return 'last'
    return listNavigationStep(event, isApplePlatform())
  }

  function activate(event: KeyboardEvent) {
    const { highlighted } = store.get()
    event.preventDefault()
    // A row that is a link is followed instead of chosen, so the value changes only if no link was
    // clicked.
    if (highlighted !== null && !clickLink(listbox.element(highlighted))) choose(highlighted, event)
  }

  function closeWithChoice(event: KeyboardEvent) {
    const { highlighted, multiple } = store.get()
    event.preventDefault()
    // A single choice is made by choose, which also closes. With several choices, choosing would
    // toggle the highlighted row and could take away a choice, so the list is only closed.
    if (highlighted !== null && !multiple) choose(highlighted, event)
    else control.hide({ reason: 'item-press', event, focus: true })
  }

  function findByLetter(event: KeyboardEvent): boolean {
    // Moves the highlight only. Unlike a letter on the closed trigger, it leaves the value alone.
    const found = listbox.search(event.key, store.get().highlighted)
    if (!found) return false
    event.preventDefault()
    listbox.highlight(found.key, { event })
    return true
  }

  function onContentKeyDown(event: KeyboardEvent) {
    // Keys pressed while composing text belong to the input method: Enter there confirms a word
    // and must not choose a row.
    if (isComposing(event)) return
    const { key, altKey } = event
    const inField = event.target === searchElement()
    // Tested before the steps, so that Alt with ArrowUp closes the list instead of moving up.
    if (altKey && key === 'ArrowUp') {
      closeWithChoice(event)
      return
    }
    if (altKey && key === 'ArrowDown' && !inField) return
    const step = stepOf(event, inField)
    if (step !== undefined) {
      event.preventDefault()
      listbox.move(step, event)
    } else if (key === 'Tab') popup.keydown(event)
    else if (key === 'Enter') activate(event)
    else if (!inField && key === ' ') {
      // A space first continues a word being typed. If that finds nothing, or nothing is being
      // typed, the typed text is dropped and the highlighted row is activated. In the field a
      // space is plain text and never gets here.
      if (listbox.typing() && findByLetter(event)) return
      listbox.resetTyping()
      activate(event)
    } else if (!inField && isTypeaheadKey(event)) findByLetter(event)
  }

  return { onTriggerKeyDown, onContentKeyDown }
}
