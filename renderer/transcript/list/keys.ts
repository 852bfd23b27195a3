/** Which keys are the transcript's. */
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'

export const MESSAGE = 'article[data-message-id]'

/** Where End means something else. */
const ownEnd = [
  ...['dialog', 'alertdialog', 'menu', 'listbox', 'tablist', 'toolbar', 'radiogroup', 'tree', 'grid'].map(
    (role) => `[role="${role}"]`,
  ),
  '[data-turn-minimap], [data-timeline-bar], [data-palette], [data-pane], [data-vuzez-center], [data-vuzez-full]',
].join()

export const isBareKey = (event: KeyboardEvent): boolean =>
  !(event.altKey || event.ctrlKey || event.metaKey || event.shiftKey || event.getModifierState('AltGraph')) &&
  !isComposing(event) &&
  !event.defaultPrevented

const hasOwnEnd = (node: EventTarget | null) =>
  node instanceof Element && (isEditableTarget(node) || node.matches(MESSAGE) || node.closest(ownEnd) !== null)

/** End leads to the bottom, wherever in the window it has no other meaning. */
export const isEndKeyForTranscript = (event: KeyboardEvent): boolean =>
  event.key === 'End' &&
  isBareKey(event) &&
  !hasOwnEnd(event.target) &&
  !hasOwnEnd(document.activeElement) &&
  !isOverlayOpen()

/** Where a key leads from the message at `at`, among `count` of them. Null for other keys. */
export function messageAfterKey(key: string, at: number, count: number): number | null {
  if (key === 'ArrowUp') return Math.max(0, at - 1)
  if (key === 'ArrowDown') return Math.min(count - 1, at + 1)
  if (key === 'Home') return 0
  return key === 'End' ? count - 1 : null
}
