/** Focus and caret of the field, after its text was changed for the person. */

const modalDialog = ':is([role="dialog"], [role="alertdialog"])[aria-modal="true"]:not([data-closed]), dialog:modal'

export function focusUnlessModal(field: HTMLTextAreaElement | null): void {
  if (!document.querySelector(modalDialog)) field?.focus()
}

/**
 * The new text is in the field only after the next drawing. Whoever has typed on or gone elsewhere by then is left
 * where they are.
 */
export function placeCaret(field: HTMLTextAreaElement | null, text: string, caret = text.length, placed?: () => void) {
  const focused = document.activeElement
  const place = () => {
    if (!field?.isConnected || field.value !== text) return false
    if (document.activeElement !== focused && document.activeElement !== field) return true
    field.setSelectionRange(caret, caret)
    if (caret === text.length) field.scrollTop = field.scrollHeight
    placed?.()
    return true
  }
  // Mostly it is drawn before the next key can come.
  queueMicrotask(() => place() || requestAnimationFrame(place))
}
