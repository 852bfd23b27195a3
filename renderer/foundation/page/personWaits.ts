/**
 * What comes late takes the focus only from somebody who still waits for it. Whoever asks for it, or begins to load it,
 * notes that with `personWaits`, and looks at the answer once it is there.
 */
import { isModifierKey } from '#core/keys/press.ts'

export type StillWaits = () => boolean

/** Counts keys and presses. */
let acts = 0
/** The last one with which the person has gone on to something else. */
let goneWith = 0
let isListening = false

function listen() {
  if (isListening) return
  isListening = true
  const goOn = () => {
    goneWith = ++acts
  }
  // Keys that are kept for what is to come never get here.
  document.addEventListener(
    'keydown',
    ({ key, repeat, ctrlKey, altKey, metaKey }) => {
      if (repeat || isModifierKey(key)) return
      // What a command opens may have to be fetched before it takes the focus.
      if (ctrlKey || altKey || metaKey) goOn()
      else acts++
    },
    true,
  )
  document.addEventListener('pointerdown', () => void acts++, true)
  document.addEventListener('beforeinput', goOn, true)
  document.addEventListener(
    'focusin',
    () => {
      goneWith = acts
    },
    true,
  )
}

let earlier: StillWaits | null = null

/**
 * The answer tells whether the person is still where they are now: since then no key or press of theirs has moved the
 * focus, called a command or written something. The focus may have moved by itself, as when a dialog closes.
 */
export function personWaits(): StillWaits {
  if (earlier) return earlier
  listen()
  const since = acts
  const from = document.activeElement
  return () => {
    const now = document.activeElement
    // A page in a frame keeps its keys to itself.
    return goneWith <= since && (now === from || !(now instanceof HTMLIFrameElement))
  }
}

/** Whether what runs now may take the focus. */
export const mayTakeFocus = (): boolean => earlier?.() ?? true

/** For what the person has asked for before it could be done, as in a dialog that had to close first. */
export function asAskedThen(stillWaits: StillWaits, run: () => unknown): void {
  const outer = earlier
  earlier = stillWaits
  try {
    void run()
  } finally {
    earlier = outer
  }
}
