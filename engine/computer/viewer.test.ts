import { expect, test } from 'vitest'
import type { Frame } from './frames.ts'
import { createViewer } from './viewer.ts'

const size = { width: 90, height: 70 }

function random(seed: number) {
  return (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
}

test.each([1, 2, 3])('whoever watches sees the screen as it is, whatever changes on it (%i)', async (seed) => {
  const next = random(seed)
  const now: Frame = { ...size, pixels: Buffer.alloc(4 * size.width * size.height) }
  let change = () => {}
  const sent: Buffer[] = []
  let heard = () => {}
  const viewer = createViewer(
    {
      ...size,
      read: async () => ({ ...now, pixels: Buffer.from(now.pixels) }),
      follow: async () => ({ changed: new Promise<void>((done) => (change = done)) }),
    },
    {
      send(bytes) {
        sent.push(bytes)
        heard()
      },
      fail: () => expect.unreachable(),
    },
  )
  // A byte at a time, as a network may bring it.
  for (const byte of Buffer.from('RFB 003.008\n\u0001\u0001')) viewer.hear(Buffer.from([byte]))
  expect(Buffer.concat(sent.splice(0)).subarray(0, 18)).toEqual(Buffer.from('RFB 003.008\n\u0001\u0001\0\0\0\0'))

  const seen = Buffer.alloc(now.pixels.length)
  for (let round = 0; round < 30; round++) {
    const update = new Promise<void>((done) => (heard = done))
    viewer.hear(Buffer.from([3, Number(round > 0), 0, 0, 0, 0, 0, 0, 0, 0]))
    for (let spot = 1 + next(5); spot > 0; spot--) {
      const [x, y] = [next(size.width), next(size.height)]
      const [width, height] = [1 + next(size.width - x), 1 + next(size.height - y)]
      for (let row = y; row < y + height; row++) {
        for (let one = x; one < x + width; one++)
          now.pixels.set([next(256), next(256), next(256)], 4 * (row * size.width + one))
      }
    }
    await Promise.resolve()
    change()
    await update
    // What has changed after the picture was taken comes with the next one.
    for (const message of sent.splice(0)) draw(message, seen)
  }
  viewer.hear(Buffer.from([3, 0, 0, 0, 0, 0, 0, 0, 0, 0]))
  await new Promise<void>((done) => (heard = done))
  const last = Buffer.alloc(seen.length)
  for (const message of sent) draw(message, last)
  expect(seen.equals(last)).toBe(true)
})

function draw(message: Buffer, on: Buffer) {
  let at = 4
  for (let left = message.readUInt16BE(2); left > 0; left--) {
    const [x, y, width, height] = [0, 2, 4, 6].map((from) => message.readUInt16BE(at + from)) as [
      number,
      number,
      number,
      number,
    ]
    at += 12
    for (let row = y; row < y + height; row++, at += 4 * width) {
      message.copy(on, 4 * (row * size.width + x), at, at + 4 * width)
    }
  }
  expect(at).toBe(message.length)
}
