/*
 * Opens a window on the named X display and presses keys there, which go to whichever window has
 * the focus. So a test first calls use, which waits for the focus, before it types into this
 * window.
 */
import { createHands } from '#core/x11/hands.ts'
import { readKeyboard, signOf } from '#core/x11/keyboard.ts'
import { halves, words } from '#core/x11/packets.ts'
import { activate, showWindow } from '#core/x11/windows.ts'
import { personsDisplay } from '#desktop/system/display.ts'
import { until } from './processes.ts'

const [control, alt] = [0xffe3, 0xffe9]

/** Another program's window, and real keys for whichever has the focus. */
export async function otherProgram(name: string) {
  const display = (await personsDisplay({ DISPLAY: name }))!
  const hands = (await createHands(display))!
  const keys = await readKeyboard(display)
  const window = display.newId()
  // X11's CreateWindow: 300 by 200 at 40, 40, without a border, directly below the root.
  await display.carryOut(1, 0, words(window, display.root), halves(40, 40, 300, 200, 0, 1), words(0, 0))
  await showWindow(display, window)
  // X11's GetInputFocus, whose reply holds the focused window at byte 8.
  const focused = async () => (await display.ask(43, 0)).word(8)
  function press(...names: (string | number)[]) {
    // All are looked up before the first goes down, so an unknown key fails with nothing held.
    const held = names.map((key) => keys.find(typeof key === 'number' ? key : signOf(key))!.key)
    for (const key of held) hands.key(key, true)
    // Let go in reverse: control, alt, Space ends as Space, alt, control.
    for (const key of held.reverse()) hands.key(key, false)
  }
  return {
    press,
    /** The keys by which the Vuzez is asked from everywhere. */
    ask: () => press(control, alt, 'Space'),
    type(text: string) {
      for (const letter of text) press(letter === ' ' ? 'Space' : letter)
    },
    async use() {
      await activate(display, window)
      await until('it has the keys', async () => (await focused()) === window)
    },
    hasFocus: async () => (await focused()) === window,
  }
}
