/** Copies where pages may not use the clipboard themselves. Answers whether it worked. */
export function copyText(text: string): boolean {
  const field = document.createElement('textarea')
  field.value = text
  field.readOnly = true
  field.className = 'unseen'
  // The browser copies the text as it is laid out, and that class would fold its blanks and tabs away.
  field.style.whiteSpace = 'pre'
  field.ariaHidden = 'true'
  // A popover would take this for the focus leaving it, and close.
  field.addEventListener('focusin', (event) => event.stopPropagation())
  const focused = document.activeElement
  document.body.append(field)
  field.select()
  let isCopied = false
  try {
    isCopied = document.execCommand('copy')
  } catch {}
  field.remove()
  if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  return isCopied
}
