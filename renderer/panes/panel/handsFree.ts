/** Nothing takes a pane from under the hands of somebody who types in it. */
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'
import { focusedElement } from '#renderer/shell/stores/elements.ts'

/** Whether somebody writes in the right panel: in a file, a terminal, a page. */
function isTypingInPanel(): boolean {
  const focused = focusedElement()
  return focused !== null && focused.closest('[data-right-panel]') !== null && isEditableTarget(focused)
}

type Show = (mayOpen: boolean) => void

let waiting: Show | null = null

/** Whether the panel may open for it. Else only its pane changes, out of sight. */
let mayOpen = true
export const allowOpening = (may: boolean): void => void (mayOpen = may)

function look() {
  // The focus has left, and hasn't arrived yet.
  setTimeout(() => {
    if (!waiting || isTypingInPanel()) return
    const show = waiting
    forget()
    show(mayOpen)
  })
}

function forget() {
  waiting = null
  removeEventListener('focusout', look)
}

/** Shows it now, or once the panel's field has lost the focus. Of several, only the last is still worth showing then. */
export function showWhenHandsAreFree(show: Show): void {
  if (!isTypingInPanel()) {
    forget()
    show(mayOpen)
    return
  }
  if (!waiting) addEventListener('focusout', look)
  waiting = show
}

/** The person has chosen a pane themselves. */
export const dropWaitingPane = forget
