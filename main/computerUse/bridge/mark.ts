/** A line around the whole screen: an agent is at work there. Presses go through it. */
import { type Clock, onTheBeat } from '#core/clock.ts'
import type { Display } from '#core/x11/display.ts'
import { bytes, halves, words } from '#core/x11/packets.ts'

/**
 * Request numbers of the X11 core protocol.
 */
const opcodes = { create: 1, destroy: 4, map: 8, configure: 12 }
const thick = 3
const colours = { ready: 0x2f9e8f, paused: 0xc98a1b }

export async function showMark(display: Display, clock: Clock, own: Set<number>) {
  const { width, height } = display
  const shape = await display.extension('SHAPE')
  // Each is x, y, width, height. The upright ones leave out the corners: on a height of 1080 they
  // start at 3 and are 1074 long.
  const sides = [
    [0, 0, width, thick],
    [0, height - thick, width, thick],
    [0, thick, thick, height - 2 * thick],
    [width - thick, thick, thick, height - 2 * thick],
  ]
  let windows: number[] = []
  let cancel = () => {}

  function draw(colour: number) {
    // The old strips go only after the new ones are mapped, so a change of colour leaves no gap.
    const old = windows
    windows = sides.map((place) => {
      const window = display.newId()
      own.add(window)
      const [border, ordinary] = [0, 1]
      // Bits of the value mask. The values have to follow in the order of the bits: the colour,
      // then 1, which keeps the window manager from framing the strip.
      const [background, unmanaged] = [1 << 1, 1 << 9]
      const values = words(0, background | unmanaged, colour, 1)
      display.tell(opcodes.create, 0, words(window, display.root), halves(...place, border, ordinary), values)
      const forPresses = 2
      // An empty list of rectangles as the input shape lets presses fall through to what lies
      // below.
      if (shape) display.tell(shape.code, 1, bytes(0, forPresses, 0, 0), words(window), halves(0, 0))
      display.tell(opcodes.map, 0, words(window))
      return window
    })
    remove(old)
  }

  function remove(old: readonly number[]) {
    for (const window of old) {
      display.tell(opcodes.destroy, 0, words(window))
      own.delete(window)
    }
  }

  /** What opens later covers it. */
  function raise() {
    const [order, above] = [1 << 6, 0]
    for (const window of windows) display.tell(opcodes.configure, 0, words(window), halves(order, 0), words(above))
    // Each turn replaces `cancel`, so `end` stops the one that is still pending.
    cancel = clock.after(onTheBeat(clock, 2000), raise)
  }

  draw(colours.ready)
  raise()
  return {
    say: (mode: keyof typeof colours) => draw(colours[mode]),
    end() {
      cancel()
      remove(windows)
      windows = []
    },
  }
}
