/** Having the display, or its keyboard, for oneself for a moment. */
import type { Off } from '#core/signal.ts'
import type { Display } from './display.ts'
import { bytes, words } from './packets.ts'

const opcodes = { grabKeyboard: 31, ungrabKeyboard: 32, grabServer: 36, ungrabServer: 37, getInputFocus: 43 }

/** No other program gets a word in until this is done: it has to be short, and to wait for nobody but the display. */
export async function alone<Result>(display: Display, work: () => Promise<Result>): Promise<Result> {
  display.tell(opcodes.grabServer, 0)
  try {
    return await work()
  } finally {
    display.tell(opcodes.ungrabServer, 0)
  }
}

/**
 * Whether another program has all keys for itself, as a lock screen and a question for a password do, and an open menu. The
 * window that has the focus doesn't tell.
 */
export async function isKeyboardTaken(display: Display): Promise<boolean> {
  const [asynchronous, now] = [1, 0]
  const answer = await display.ask(
    opcodes.grabKeyboard,
    0,
    words(display.root, now),
    bytes(asynchronous, asynchronous, 0, 0),
  )
  const isOurs = answer.byte(1) === 0
  if (isOurs) display.tell(opcodes.ungrabKeyboard, 0, words(now))
  return !isOurs
}

/**
 * Keeps all that is typed from now on, whatever the keyboard, until the answer is called: then it goes to the window that has
 * the focus by that time. Where another program has all keys, it goes on having them.
 */
export function keepTyped(display: Display): Off {
  const [now, synchronous, asynchronous] = [0, 0, 1]
  display.tell(opcodes.grabKeyboard, 0, words(display.root, now), bytes(asynchronous, synchronous, 0, 0))
  return () => void display.tell(opcodes.ungrabKeyboard, 0, words(now))
}

/** Null while no window gets the keys. */
export async function focusedWindow(display: Display): Promise<number | null> {
  const window = (await display.ask(opcodes.getInputFocus, 0)).word(8)
  const [none, underPointer] = [0, 1]
  return [none, underPointer, display.root].includes(window) ? null : window
}
