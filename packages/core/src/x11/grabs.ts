/** Having the display, or its keyboard, for oneself for a moment. */
import type { Display } from './display.ts'
import { bytes, words } from './packets.ts'

const opcodes = { grabKeyboard: 31, ungrabKeyboard: 32, grabServer: 36, ungrabServer: 37 }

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
