/** Whoever knows the keys types on at once. What comes before the field is there waits for it, and goes nowhere else. */
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { isEditableTarget } from './editable.ts'

/** Until then it has come, or never will: the words go where the keys were. */
const usualPatience = 5_000

/** What waits, with a line's end for each Enter. Who asks for something else meanwhile types there. */
let words = ''
let hold = new AbortController()
let arrive = () => {}

/** Something has come that takes letters: it gets the next ones. */
export const endTypingAhead = (): void => arrive()

// Like the keys themselves: the field hears of it, and can undo it.
const write = (text: string) => text && document.execCommand('insertText', false, text)

// Terminals know a key by its old number.
const pressEnter = () =>
  document.activeElement?.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Enter', code: 'Enter', keyCode: 13, bubbles: true, cancelable: true }),
  )

/**
 * Call it when a key has asked for a field that takes the focus by itself. A field that takes it while `isDue` says no is
 * another one. The answer ends the waiting, unless somebody has begun another.
 */
export function keepTyping({ isDue = (): boolean => true, patience = usualPatience } = {}): () => void {
  hold.abort()
  const from = document.activeElement
  const own = new AbortController()
  const { signal } = own
  hold = own
  let isGiving = false

  async function give() {
    if (signal.aborted || isGiving) return
    isGiving = true
    while (words && !signal.aborted) {
      const [line] = words.split('\n', 1)
      words = words.slice(line!.length || 1)
      if (line) write(line)
      else pressEnter()
      // The page follows each as it does when somebody types.
      if (words) await new Promise((next) => setTimeout(next))
    }
    own.abort()
  }
  /** Nobody is there whom an Enter was meant for. */
  function giveBack() {
    const text = words.replaceAll('\n', '')
    words = ''
    own.abort()
    write(text)
  }
  const timer = setTimeout(giveBack, patience)
  signal.addEventListener('abort', () => clearTimeout(timer))
  arrive = give

  const listen = { capture: true, signal }
  addEventListener(
    'keydown',
    (event) => {
      const { key, ctrlKey, altKey, metaKey } = event
      if (!event.isTrusted) return
      if (isComposing(event) || key === 'Escape') return giveBack()
      const isLetter = [...key].length === 1
      if ((isLetter && (ctrlKey || altKey || metaKey)) || !(isLetter || ['Backspace', 'Enter'].includes(key))) return
      // Whoever has gone on to a button presses that.
      if (!words && key === 'Enter' && !isEditableTarget(document.activeElement)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      // The key that has called is still down, or pressed once more.
      if (!words && (event.repeat || !isLetter)) return
      if (key === 'Backspace') words = words.slice(0, -1)
      else words += isLetter ? key : '\n'
    },
    listen,
  )
  addEventListener('pointerdown', giveBack, listen)
  addEventListener(
    'focusin',
    ({ target }) => {
      // The field may still have something to say about its own focus.
      if (target !== from && isEditableTarget(target) && isDue()) queueMicrotask(give)
    },
    listen,
  )
  return give
}

/** What is typed belongs to something that says itself when it has come, by `endTypingAhead`. */
export const keepTypingUntilTold = (): (() => void) => keepTyping({ isDue: () => false })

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
