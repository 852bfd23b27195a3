/** Which key of the keyboard gives which sign, and keys that work whatever program the person is in. */
import { normalizeAccelerator } from '#core/keys/accelerators.ts'
import type { Off } from '#core/signal.ts'
import { type Display, Objection, objections } from './display.ts'
import { bytes, halves, words } from './packets.ts'

const opcodes = { grabKey: 33, ungrabKey: 34, changeKeyboard: 100, getKeyboard: 101 }
const events = { keyPress: 2, newKeyboard: 34 }

const named: Record<string, number> = {
  Space: 0x20,
  Plus: 0x2b,
  Backspace: 0xff08,
  Tab: 0xff09,
  Return: 0xff0d,
  Enter: 0xff0d,
  Escape: 0xff1b,
  Home: 0xff50,
  Left: 0xff51,
  Up: 0xff52,
  Right: 0xff53,
  Down: 0xff54,
  PageUp: 0xff55,
  PageDown: 0xff56,
  End: 0xff57,
  Insert: 0xff63,
  Delete: 0xffff,
}

/** The number that a display has for a key's name ("Home", "F5") or for what it writes ("k", "ü"). */
export function signOf(key: string): number {
  const known = named[key]
  if (known) return known
  const functionKey = /^F(\d+)$/.exec(key)
  if (functionKey) return 0xffbd + Number(functionKey[1])
  const point = key.codePointAt(0)!
  return point < 0x100 ? point : 0x1000000 + point
}

export interface Keyboard {
  /** The key that gives a sign, and whether it needs Shift for it. Null: no key does. */
  find(sign: number): { key: number; shift: boolean } | null
  /** Keys that give nothing. */
  unused: number[]
  /** Keys that write nothing, but start programs and the like. */
  media: number[]
}

/** `layout`: only the signs of this one count, which the person can change. Without it any key will do that gives a sign. */
export async function readKeyboard(display: Display, layout?: number): Promise<Keyboard> {
  const [first, last] = display.keys
  const answer = await display.ask(opcodes.getKeyboard, 0, bytes(first, last - first + 1, 0, 0))
  const width = answer.byte(1)
  const keys = Array.from({ length: last - first + 1 }, (_, index) => answer.words(32 + 4 * width * index, width))
  const those = (are: (signs: number[]) => boolean) =>
    keys.flatMap((signs, index) => (are(signs) ? [first + index] : []))
  const isNothing = (signs: number[]) => signs.every((sign) => sign === 0)
  const [from, to] = layout === undefined ? [0, width] : [2 * Math.min(layout, 1), 2 * Math.min(layout, 1) + 2]
  return {
    find(sign) {
      // In the order of a layout's levels: the plain ones before those with Shift.
      for (let level = from; level < Math.min(to, width); level++) {
        const index = keys.findIndex((signs) => signs[level] === sign)
        if (index >= 0) return { key: first + index, shift: level % 2 === 1 }
      }
      return null
    },
    unused: those(isNothing),
    media: those((signs) => !isNothing(signs) && signs.every((sign) => sign === 0 || sign >>> 16 === 0x1008)),
  }
}

/** Gives a key another sign, for all programs, and one with Shift. Without any it gives nothing. */
export const setKey = (display: Display, key: number, sign = 0, shifted = sign) =>
  display.carryOut(opcodes.changeKeyboard, 1, bytes(key, 2, 0, 0), words(sign, shifted))

const held = { Shift: 1, Control: 4, Alt: 8, Command: 64, CommandOrControl: 4, Super: 64 }
/** Caps Lock and Num Lock: whether they are on makes no difference. */
const locks = [0, 2, 16, 2 | 16]
const counted = 1 | 4 | 8 | 64

/**
 * Runs something when the person presses keys, in whatever program. 'taken' when another one holds them, 'invalid' when
 * this keyboard hasn't got them.
 */
export async function holdKeys(
  display: Display,
  accelerator: string,
  run: () => void,
): Promise<Off | 'taken' | 'invalid'> {
  const normal = normalizeAccelerator(accelerator)
  if (!normal) return 'invalid'
  const parts = normal.split(/\+(?=.)/)
  const sign = signOf(parts.pop()!.replace(/^([A-Z])$/, (letter) => letter.toLowerCase()))
  const modifiers = parts.reduce((sum, name) => sum | held[name as keyof typeof held], 0)
  const find = async () => (await readKeyboard(display)).find(sign)?.key ?? null

  const letGo = (key: number) =>
    locks.forEach((lock) => {
      display.tell(opcodes.ungrabKey, key, words(display.root), halves(modifiers | lock), halves(0))
    })

  async function take(key: number): Promise<boolean> {
    const grab = (lock: number) =>
      display.carryOut(opcodes.grabKey, 1, words(display.root), halves(modifiers | lock), bytes(key, 1, 1, 0, 0, 0))
    const grabs = await Promise.allSettled(locks.map(grab))
    const refusal = grabs.find((grab) => grab.status === 'rejected')
    if (!refusal) return true
    letGo(key)
    if (refusal.reason instanceof Objection && refusal.reason.code === objections.access) return false
    throw refusal.reason
  }

  /** On another layout the same sign may lie elsewhere. Where it doesn't, no press may be missed. */
  async function follow() {
    const now = await find()
    if (now === null || now === key || isOver) return
    letGo(key!)
    key = now
    await take(now)
  }

  let isOver = false
  let key = await find()
  if (key === null) return 'invalid'
  if (!(await take(key))) return 'taken'
  const off = display.onEvent((kind, event) => {
    if (kind === events.keyPress && event.byte(1) === key && (event.half(28) & counted) === modifiers) run()
    if (kind === events.newKeyboard && event.byte(4) === 1) follow().catch(() => {})
  })
  return () => {
    isOver = true
    off()
    letGo(key!)
  }
}
