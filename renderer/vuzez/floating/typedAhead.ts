/**
 * What a person types while the small window has the keys already, but no field to put them in: its page is only being drawn,
 * or has just come back to the screen. The question begins with it.
 */
let letters = ''
let lastAt = 0

/** Who pauses for longer isn't in the middle of a word. */
const pauseMs = 1000

function hear(event: KeyboardEvent) {
  const { key, target, timeStamp, ctrlKey, altKey, metaKey } = event
  if (ctrlKey || altKey || metaKey || (target as Element).matches('textarea, select')) return
  if (key === ' ' || key === 'Enter') {
    if (!letters || timeStamp - lastAt > pauseMs) return
    // Meant for the question, not for the button that has the focus.
    event.preventDefault()
  }
  if (key === 'Backspace') letters = letters.slice(0, -1)
  else if ([...key].length === 1) letters += key
  else return
  lastAt = timeStamp
}

const forget = () => {
  letters = ''
}

/** From the page's first moment on. */
export function hearTypedAhead(): void {
  addEventListener('keydown', hear, { capture: true })
  addEventListener('pointerdown', forget, { capture: true })
  addEventListener('blur', forget)
}

export function takeTypedAhead(): string {
  const typed = letters
  forget()
  return typed
}
