/** Whoever knows the keys types on at once. What comes before the field is there waits for it, and goes nowhere else. */
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { isEditableTarget } from './editable.ts'

/** Until then it has come, or never will: the words go where the keys were. */
const usualPatience = 5_000

let end = () => {}

/** Something else has come that takes letters: it gets the next ones. */
export const endTypingAhead = (): void => end()

/**
 * Call it when a key has asked for a field that takes the focus by itself. A field that takes it while `isDue` says no is
 * another one.
 */
export function keepTyping({ isDue = (): boolean => true, patience = usualPatience } = {}): void {
  end()
  const from = document.activeElement
  const hold = new AbortController()
  const { signal } = hold
  let words = ''

  function give() {
    if (signal.aborted) return
    hold.abort()
    // Like the keys themselves: the field hears of it, and can undo it.
    if (words) document.execCommand('insertText', false, words)
  }
  const timer = setTimeout(give, patience)
  signal.addEventListener('abort', () => clearTimeout(timer))
  end = give

  const listen = { capture: true, signal }
  addEventListener(
    'keydown',
    (event) => {
      const { key, ctrlKey, altKey, metaKey } = event
      if (isComposing(event) || key === 'Escape') return give()
      const isLetter = [...key].length === 1
      if ((isLetter && (ctrlKey || altKey || metaKey)) || !(isLetter || ['Backspace', 'Enter'].includes(key))) return
      event.preventDefault()
      event.stopImmediatePropagation()
      if (isLetter) words += key
      else if (key === 'Backspace') words = words.slice(0, -1)
    },
    listen,
  )
  addEventListener('pointerdown', give, listen)
  addEventListener(
    'focusin',
    ({ target }) => {
      // The field may still have something to say about its own focus.
      if (target !== from && isEditableTarget(target) && isDue()) queueMicrotask(give)
    },
    listen,
  )
}

/**
 * For a conversation that opens once a dialog has gone: until then the focus is back in the one that the person leaves.
 * Call the answer when it opens.
 */
export function keepTypingThere(): () => void {
  let isOpening = false
  keepTyping({ isDue: () => isOpening, patience: 1_500 })
  return () => {
    isOpening = true
  }
}
