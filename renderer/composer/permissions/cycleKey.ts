const field = 'main[data-conversation] [data-composer] textarea'
const floating = '[popover], [role="menu"], [role="dialog"], [role="listbox"]'

export const isModalOpen = (): boolean => document.querySelector('[aria-modal="true"]') !== null

/** Shift+Tab in the composer's field turns the dial. Everywhere else it moves the focus as always. */
export function handlePermissionCycleKey(event: KeyboardEvent, step: () => void): void {
  const { key, shiftKey, metaKey, ctrlKey, altKey, target } = event
  if (key !== 'Tab' || !shiftKey || metaKey || ctrlKey || altKey) return
  if (event.defaultPrevented || event.isComposing || event.keyCode === 229) return
  if (!(target instanceof Element) || !target.matches(field) || target.closest(floating) || isModalOpen()) return
  event.preventDefault()
  step()
}
