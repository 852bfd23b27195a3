/** Whether a person moves the mouse or presses keys, and not a program. */
import type { Off } from '#core/signal.ts'
import type { Display } from './display.ts'
import { halves, padded, words } from './packets.ts'

const opcodes = { queryKeys: 44, queryPointer: 38 }
const input = { selectEvents: 46, version: 47, queryDevice: 48 }
const general = 35
const rawKinds = { keyPress: 13, buttonPress: 15, motion: 17 }

/** What programs press comes from devices of this name, ours and those of others. */
const madeUp = /XTEST/

async function madeUpDevices(display: Display, code: number): Promise<Set<number>> {
  const answer = await display.ask(code, input.queryDevice, halves(0, 0))
  const found = new Set<number>()
  let at = 32
  for (let left = answer.half(8); left > 0; left--) {
    const [id, classes, length] = [answer.half(at), answer.half(at + 6), answer.half(at + 8)]
    if (madeUp.test(answer.text(at + 12, length))) found.add(id)
    at += 12 + padded(length)
    for (let one = classes; one > 0; one--) at += 4 * answer.half(at + 2)
  }
  return found
}

/** Null when this display doesn't tell. */
export async function watchPerson(display: Display, moved: () => void): Promise<Off | null> {
  const found = await display.extension('XInputExtension')
  if (!found) return null
  await display.ask(found.code, input.version, halves(2, 2))
  let made = await madeUpDevices(display, found.code)
  const [allDevices, hierarchy] = [0, 11]
  const mask = Object.values(rawKinds).reduce((sum, kind) => sum | (1 << kind), 1 << hierarchy)
  const off = display.onEvent((kind, event) => {
    if (kind !== general || event.byte(1) !== found.code) return
    const what = event.half(8)
    // A mouse has come or gone, and numbers are given again.
    if (what === hierarchy) {
      madeUpDevices(display, found.code).then(
        (now) => (made = now),
        () => {},
      )
    } else if (Object.values(rawKinds).includes(what) && !made.has(event.half(20))) moved()
  })
  await display.carryOut(
    found.code,
    input.selectEvents,
    words(display.root),
    halves(1, 0),
    halves(allDevices, 1),
    words(mask),
  )
  return off
}

export async function pointerOf(display: Display): Promise<{ x: number; y: number; buttons: number[] }> {
  const answer = await display.ask(opcodes.queryPointer, 0, words(display.root))
  const state = answer.half(24)
  return {
    ...{ x: answer.signed(16), y: answer.signed(18) },
    buttons: [1, 2, 3, 4, 5].filter((button) => state & (1 << (7 + button))),
  }
}

export async function pressedKeys(display: Display): Promise<number[]> {
  const answer = await display.ask(opcodes.queryKeys, 0)
  return Array.from({ length: 256 }, (_, key) => key).filter((key) => answer.byte(8 + (key >> 3)) & (1 << (key & 7)))
}

/** How the keyboard stands: which of its layouts is used, and whether Caps Lock turns letters round. */
export async function keyboardState(display: Display): Promise<{ layout: number; capsLock: boolean }> {
  const found = await display.extension('XKEYBOARD')
  if (!found) return { layout: 0, capsLock: false }
  const [use, state, theKeyboard] = [0, 4, 0x100]
  await display.ask(found.code, use, halves(1, 0))
  const answer = await display.ask(found.code, state, halves(theKeyboard, 0))
  return { layout: answer.byte(12), capsLock: (answer.byte(11) & 2) > 0 }
}
