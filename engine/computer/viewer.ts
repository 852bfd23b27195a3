/**
 * Shows a screen to somebody who watches, by the protocol of remote frame buffers (RFC 6143, version 3.8). Each update is
 * asked for, and holds what has changed since the last one. Whatever a viewer presses is not heard.
 */
import type { Frame } from './frames.ts'
import type { Screen } from './screen.ts'

const version = Buffer.from('RFB 003.008\n')
const noSecurity = 1
const name = Buffer.from('Vuzez')

/** How long a message of a viewer is, by its first byte; null: more of it must come first. Others end the stream. */
const lengths: Readonly<Record<number, (start: Buffer) => number | null>> = {
  0: () => 20,
  2: (start) => (start.length < 4 ? null : 4 + 4 * start.readUInt16BE(2)),
  3: () => 10,
  4: () => 8,
  5: () => 6,
  6: (start) => (start.length < 8 ? null : 8 + start.readUInt32BE(4)),
}
const asksForUpdate = 3

export interface Viewer {
  hear(bytes: Buffer): void
}

export function createViewer(
  screen: Pick<Screen, 'width' | 'height' | 'read' | 'follow'>,
  { send, fail }: { send(bytes: Buffer): void; fail(): void },
): Viewer {
  let heard = Buffer.alloc(0)
  let seen: Frame | null = null
  let spare: Buffer | undefined
  let isSending = false
  let wantsAll = false

  /** Waits for something new unless everything is wanted. */
  async function update() {
    isSending = true
    for (;;) {
      const { changed } = await screen.follow()
      const now = await screen.read(spare)
      const areas = wantsAll || !seen ? [{ x: 0, y: 0, width: now.width, height: now.height }] : changesIn(seen, now)
      if (areas.length > 0) {
        wantsAll = false
        spare = seen?.pixels
        seen = now
        isSending = false
        return send(updateOf(now, areas))
      }
      spare = now.pixels
      await changed
    }
  }

  const steps: [length: number, next: (bytes: Buffer) => void][] = [
    [version.length, () => send(Buffer.from([1, noSecurity]))],
    [1, ([choice]) => (choice === noSecurity ? send(Buffer.alloc(4)) : fail())],
    [1, () => send(welcome(screen))],
  ]
  send(version)

  return {
    hear(bytes) {
      heard = Buffer.concat([heard, bytes])
      for (;;) {
        const step = steps[0]
        const length = step ? step[0] : heard.length > 0 ? lengths[heard[0]!]?.(heard) : null
        if (length === undefined) return fail()
        if (length === null || heard.length < length) return
        const message = heard.subarray(0, length)
        heard = heard.subarray(length)
        if (step) {
          steps.shift()
          step[1](message)
        } else if (message[0] === asksForUpdate) {
          wantsAll ||= message[1] === 0
          if (!isSending) update().catch(fail)
        }
      }
    },
  }
}

function welcome({ width, height }: Pick<Screen, 'width' | 'height'>): Buffer {
  const start = Buffer.alloc(24)
  start.writeUInt16BE(width, 0)
  start.writeUInt16BE(height, 2)
  // 32 bits a pixel, of which 24 count: red, green, blue, from the lowest byte on.
  start.set([32, 24, 0, 1, 0, 255, 0, 255, 0, 255, 0, 8, 16], 4)
  start.writeUInt32BE(name.length, 20)
  return Buffer.concat([start, name])
}

export interface Area {
  x: number
  y: number
  width: number
  height: number
}

const wordsOf = ({ pixels }: Frame) => new Uint32Array(pixels.buffer, pixels.byteOffset, pixels.length / 4)

/** So many lines are looked at together: what changes is mostly about as high as a line of text. */
const bandHeight = 16

export function changesIn(before: Frame, now: Frame): Area[] {
  const { width, height } = now
  const [old, fresh] = [wordsOf(before), wordsOf(now)]
  const areas: Area[] = []
  for (let top = 0; top < height; top += bandHeight) {
    let [left, right, first, last] = [width, -1, -1, -1]
    for (let y = top; y < Math.min(top + bandHeight, height); y++) {
      const from = 4 * width * y
      if (before.pixels.compare(now.pixels, from, from + 4 * width, from, from + 4 * width) === 0) continue
      const row = width * y
      let x = 0
      while (x < left && old[row + x] === fresh[row + x]) x++
      left = x
      x = width - 1
      while (x > right && old[row + x] === fresh[row + x]) x--
      right = x
      if (first < 0) first = y
      last = y
    }
    if (first < 0) continue
    const area = { x: left, y: first, width: right - left + 1, height: last - first + 1 }
    const above = areas.at(-1)
    // A picture that moves is one area.
    if (above && above.x === left && above.width === area.width && above.y + above.height === first) {
      above.height += area.height
    } else areas.push(area)
  }
  return areas
}

function updateOf(frame: Frame, areas: readonly Area[]): Buffer {
  const size = areas.reduce((sum, { width, height }) => sum + 12 + 4 * width * height, 4)
  const message = Buffer.from(new ArrayBuffer(size))
  const [from, to] = [wordsOf(frame), new Uint32Array(message.buffer)]
  message.writeUInt16BE(areas.length, 2)
  let at = 4
  for (const { x, y, width, height } of areas) {
    for (const value of [x, y, width, height]) at = message.writeUInt16BE(value, at)
    at = message.writeInt32BE(0, at)
    let out = at / 4
    for (let row = y; row < y + height; row++) {
      const end = row * frame.width + x + width
      for (let one = end - width; one < end; one++) {
        const pixel = from[one]!
        to[out++] = ((pixel & 0xff) << 16) | (pixel & 0xff00) | ((pixel >>> 16) & 0xff)
      }
    }
    at = 4 * out
  }
  return message
}
