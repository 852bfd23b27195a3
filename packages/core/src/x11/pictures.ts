/** What a display shows, and word of when that changes. Pixels are four bytes: blue, green, red and one that says nothing. */
import type { Off } from '#core/signal.ts'
import type { Display } from './display.ts'
import { bytes, halves, words } from './packets.ts'

export interface Area {
  x: number
  y: number
  width: number
  height: number
}

const getImage = 73
const damage = { version: 0, create: 1, destroy: 2, subtract: 3 }

/** All of `area` must lie inside the window, or inside the screen. */
export async function pictureOf(display: Display, window: number, area: Area): Promise<Uint8Array> {
  const { x, y, width, height } = area
  const wholePixels = 2
  const answer = await display.ask(getImage, wholePixels, words(window), halves(x, y, width, height), words(0xffffffff))
  return answer.bytes(32, 4 * width * height)
}

/** How the pixels lie in the file in which a virtual display keeps its screen (`-fbdir`): a picture without any copying. */
export function screenFile(start: Uint8Array) {
  const view = new DataView(start.buffer, start.byteOffset, start.byteLength)
  const [head, width, height, line, colours] = [0, 16, 20, 48, 76].map((at) => view.getUint32(at)) as [
    number,
    number,
    number,
    number,
    number,
  ]
  return { from: head + 12 * colours, width, height, line }
}

/**
 * Tells at once, and then when a window or what lies in it looks different, but only after `next`: nobody is told more often
 * than they look: a picture that is taken once `next` is done misses nothing. Null when this display can't.
 */
export async function watchPicture(
  display: Display,
  window: number,
  changed: () => void,
): Promise<{ next(): Promise<void>; end: Off } | null> {
  const found = await display.extension('DAMAGE')
  if (!found) return null
  await display.ask(found.code, damage.version, words(1, 1))
  const id = display.newId()
  const off = display.onEvent((kind, event) => {
    if (kind === found.firstEvent && event.word(8) === id) changed()
  })
  const whenAnything = 3
  await display.carryOut(found.code, damage.create, words(id, window), bytes(whenAnything, 0, 0, 0))
  return {
    next: () => display.carryOut(found.code, damage.subtract, words(id, 0, 0)),
    end() {
      off()
      display.tell(found.code, damage.destroy, words(id))
    },
  }
}
