import { isTypingTarget } from '#renderer/kit/overlay/shortcuts.ts'

export const TERMINAL = '.xterm'
export const REVIEW_EDITOR = '[data-review-editor]'

/** These take what is typed without being fields: the code editor's input, a terminal, the picture of a web page. */
const takesKeys = `.native-edit-context, ${TERMINAL}, [data-takes-keys]`

/** Whether a key pressed here is writing, not a command. The editor of a review is for reading, but for its input. */
export function isEditableTarget(element: EventTarget | null): boolean {
  if (!(element instanceof Element)) return false
  if (isTypingTarget(element) || element.closest(takesKeys)) return true
  return element.closest('.monaco-editor') !== null && element.closest(REVIEW_EDITOR) === null
}
