/**
 * Whose the windows are. What a window says of itself may be anybody's words, so the server is asked for the process that
 * has made it.
 */
import type { Display } from './display.ts'
import { halves, words } from './packets.ts'
import type { Area } from './pictures.ts'
import { windowsIn } from './windows.ts'

const opcodes = { getAttributes: 3, getGeometry: 14, translate: 40, getFocus: 43 }
/** Of windows that have another shape than a rectangle. */
const [getRectangles, forPresses] = [8, 2]
const resources = { version: 0, clientIds: 4 }

/** Null when the server doesn't know, as for one on another computer, or when the window has gone. */
export async function processOf(display: Display, window: number): Promise<number | null> {
  const found = await display.extension('X-Resource')
  if (!found) return null
  const [one, pids] = [1, 2]
  const answer = await display.ask(found.code, resources.clientIds, words(one, window, pids)).catch(() => null)
  return answer?.word(8) && answer.word(40) === 4 ? answer.word(44) || null : null
}

/** To be called once, before the others: servers tell it only to those who have said which words they know. */
export async function knowsProcesses(display: Display): Promise<boolean> {
  const found = await display.extension('X-Resource')
  if (!found) return false
  const answer = await display.ask(found.code, resources.version, new Uint8Array([1, 2, 0, 0]))
  return answer.half(8) > 1 || answer.half(10) >= 2
}

/** The windows that a press at this place would go through, the outermost first. */
export async function windowsAt(display: Display, x: number, y: number): Promise<number[]> {
  const chain: number[] = []
  for (let window = display.root; ; ) {
    const answer = await display.ask(opcodes.translate, 0, words(display.root, window), halves(x, y)).catch(() => null)
    const inner = answer?.word(8) ?? 0
    if (!inner || chain.includes(inner)) return chain
    chain.push(inner)
    window = inner
  }
}

/** The window that hears the keys; null when it is whichever lies under the pointer, or none. */
export async function focusOf(display: Display): Promise<number | null> {
  const window = (await display.ask(opcodes.getFocus, 0)).word(8)
  return window > 1 && window !== display.root ? window : null
}

export interface SeenWindow extends Area {
  window: number
  /** It is no window of the ordinary kind, but a menu, a tip or the like. */
  isLoose: boolean
  /**
   * Where it takes presses. What lies elsewhere below it is seen and pressed through it: many desktops draw the whole screen
   * into one window above all others.
   */
  areas: readonly Area[]
}

/** What shows on the screen, the lowest first. */
export async function seenWindows(display: Display): Promise<SeenWindow[]> {
  const [viewable, inputOnly] = [2, 2]
  const shape = await display.extension('SHAPE')
  const all = await Promise.all(
    (await windowsIn(display, display.root)).map(async (window): Promise<SeenWindow | null> => {
      const [attributes, place, pressed] = await Promise.all([
        display.ask(opcodes.getAttributes, 0, words(window)).catch(() => null),
        display.ask(opcodes.getGeometry, 0, words(window)).catch(() => null),
        shape && display.ask(shape.code, getRectangles, words(window, forPresses)).catch(() => null),
      ])
      if (!attributes || !place || attributes.byte(26) !== viewable || attributes.half(12) === inputOnly) return null
      const border = place.half(20)
      const [x, y] = [place.signed(12), place.signed(14)]
      const whole = { x, y, width: place.half(16) + 2 * border, height: place.half(18) + 2 * border }
      const areas = pressed
        ? Array.from({ length: pressed.word(8) }, (_, index): Area => {
            const at = 32 + 8 * index
            const [left, top] = [x + border + pressed.signed(at), y + border + pressed.signed(at + 2)]
            return { x: left, y: top, width: pressed.half(at + 4), height: pressed.half(at + 6) }
          })
        : [whole]
      return { window, ...whole, areas, isLoose: attributes.byte(27) === 1 }
    }),
  )
  return all.filter((one) => one !== null)
}
