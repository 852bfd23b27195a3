import { isApplePlatform } from '#renderer/kit/core/page/dom.ts'
import { isTypeaheadKey } from '#renderer/kit/overlay/typeahead.ts'
import type { CollectionEngine } from './engine.ts'
import { listNavigationStep } from './navigation.ts'

/** A row that leads somewhere is pressed, so that the browser follows it. */
export function clickLink(el: Element | undefined): boolean {
  if (!(el instanceof HTMLElement) || !el.matches('a[href]')) return false
  el.click()
  return true
}

interface ListKeyContext {
  listbox: CollectionEngine
  highlighted: string | null
  choose(key: string, event: KeyboardEvent): void
  /** Typing goes back to the field of the list. */
  focusInput(): void
}

/** Keys of a list that has taken the focus from its field. */
export function handleListKeyDown(event: KeyboardEvent, context: ListKeyContext): void {
  const { listbox, highlighted, choose, focusInput } = context
  const { key } = event
  const step = key === 'Home' ? 'first' : key === 'End' ? 'last' : listNavigationStep(event, isApplePlatform())
  if (step !== undefined) {
    event.preventDefault()
    listbox.move(step, event)
  } else if (key === 'Enter' || key === ' ') {
    event.preventDefault()
    if (highlighted === null) return
    if (key === ' ' || !clickLink(listbox.element(highlighted))) choose(highlighted, event)
  } else if (isTypeaheadKey(event)) focusInput()
}
