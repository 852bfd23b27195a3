/** A program's own hands: pointer, buttons and keys, as if a person had moved them. */
import type { Display, Extension } from './display.ts'
import { bytes, halves, words } from './packets.ts'

const fakeInput = 2
const kinds = { keyDown: 2, keyUp: 3, buttonDown: 4, buttonUp: 5, motion: 6 }

export interface Hands {
  /** A press and its release go out in one piece when both are told at once: what is held by a killed program stays so. */
  key(key: number, down: boolean): void
  /** 1 left, 2 middle, 3 right; 4 to 7 turn the wheel up, down, left and right. */
  button(button: number, down: boolean): void
  move(x: number, y: number): void
}

/** Null when this display lets no program do that. */
export async function createHands(display: Display): Promise<Hands | null> {
  const found: Extension | null = await display.extension('XTEST')
  if (!found) return null
  const fake = (kind: number, detail: number, x = 0, y = 0) =>
    display.tell(
      found.code,
      fakeInput,
      bytes(kind, detail, 0, 0),
      words(0, kind === kinds.motion ? display.root : 0, 0, 0),
      halves(x, y),
      words(0, 0),
    )
  return {
    key: (key, down) => fake(down ? kinds.keyDown : kinds.keyUp, key),
    button: (button, down) => fake(down ? kinds.buttonDown : kinds.buttonUp, button),
    move: (x, y) => fake(kinds.motion, 0, x, y),
  }
}
