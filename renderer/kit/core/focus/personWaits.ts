/**
 * What comes late takes the focus only from somebody who still waits for it. Whoever asks for it, or begins to load it,
 * notes that with `personWaits`, and looks at the answer once it is there.
 */
import { listen } from '#renderer/kit/core/page/dom.ts'
import { isModifierKey } from './modality.ts'

/** Counts keys and presses. */
let acts = 0
/** The last one with which the person has gone on to something else. */
let goneWith = 0
let isInstalled = false

function install() {
  if (isInstalled) return
  isInstalled = true
  const goneOn = () => {
    goneWith = ++acts
  }
  const capture = { capture: true }
  // Keys that are kept for what is to come never get here.
  listen(
    document,
    'keydown',
    ({ key, repeat, ctrlKey, altKey, metaKey }) => {
      if (repeat || isModifierKey(key)) return
      // What a command opens may have to be fetched before it takes the focus.
      if (ctrlKey || altKey || metaKey) goneOn()
      else acts++
    },
    capture,
  )
  listen(document, 'pointerdown', () => void acts++, capture)
  listen(document, 'beforeinput', goneOn, capture)
  listen(
    document,
    'focusin',
    () => {
      goneWith = acts
    },
    capture,
  )
}

export type StillWaits = () => boolean

/**
 * The answer tells whether the person is still where they are now: since then no key or press of theirs has moved the
 * focus, called a command or written something. The focus may have moved by itself, as when a dialog closes.
 */
export function personWaits(): StillWaits {
  install()
  const since = acts
  const from = document.activeElement
  return () => {
    const now = document.activeElement
    // A page in a frame keeps its keys to itself.
    return goneWith <= since && (now === from || !(now instanceof HTMLIFrameElement))
  }
}
