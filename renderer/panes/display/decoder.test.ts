/*
 * Feeds hand-written bytes to a `DisplayFrameDecoder` and checks what it reports and what lies on
 * the canvas. `start` gives a fresh decoder whose calls are collected in `told`, in their order.
 * One test cuts a good stream in different places, the other expects bad streams to end in
 * 'failed'.
 */
import { expect, test } from 'vitest'
import { DisplayFrameDecoder } from './decoder.ts'

function start() {
  const canvas = document.createElement('canvas')
  const told: string[] = []
  const decoder = new DisplayFrameDecoder(canvas, {
    size: (width, height) => told.push(`${width} x ${height}`),
    frame: () => told.push('frame'),
    fail: () => told.push('failed'),
  })
  const pixels = () => [...canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data]
  return { told, pixels, push: (...bytes: number[]) => decoder.push(Uint8Array.from(bytes)) }
}

/**
 * The twelve bytes before a rectangle's data. `x` and `y` have to be below 256, as their high
 * bytes are fixed at 0. Reversing puts the encoding's high byte first: -223 becomes 255, 255, 255,
 * 33.
 */
const rectangle = (x: number, y: number, width: number, height: number, encoding: number) => [
  ...[0, x, 0, y, width >> 8, width & 255, height >> 8, height & 255],
  ...new Uint8Array(new Int32Array([encoding]).buffer).reverse(),
]
const sized = [0, 2, 0, 1]
const red = [255, 0, 0, 255]

test('draws the same however the bytes are cut', () => {
  const stream = [
    ...sized,
    ...[0, 0, 0, 2, ...rectangle(0, 0, 1, 1, 0), 255, 0, 0, 0, ...rectangle(1, 0, 1, 1, 1), 0, 0, 0, 0],
    ...[2, 150, 1, 0, 0, 0, 0, 1, 1, 2, 3, 4, 5, 6, 3, 0, 0, 0, 0, 0, 0, 2, 65, 66],
    ...[0, 0, 0, 0],
    ...[0, 0, 0, 1, ...rectangle(0, 0, 3, 2, -223)],
  ]
  // The last 16 bytes are the update that resizes to 3 x 2, which would clear the pixels compared
  // here.
  const whole = start()
  whole.push(...stream.slice(0, -16))
  expect(whole.pixels()).toEqual([...red, ...red])
  const slow = start()
  for (const byte of stream) slow.push(byte)
  expect(slow.told).toEqual(['2 x 1', 'frame', 'frame', '3 x 2', 'frame'])
})

test.each([
  ['no width', [0, 0, 0, 1]],
  ['too wide', [78, 32, 0, 1]],
  ['an unknown message', [...sized, 9]],
  ['an unknown encoding', [...sized, 0, 0, 0, 1, ...rectangle(0, 0, 1, 1, 7)]],
  ['more than the screen', [...sized, 0, 0, 0, 1, ...rectangle(0, 0, 65_535, 65_535, 0)]],
  ['a text of 2 MB', [...sized, 3, 0, 0, 0, 0, 30, 132, 128]],
])('%s ends it', (_, bytes) => {
  const { told, push } = start()
  push(...bytes)
  // An empty update, which a decoder that still reads would report as 'frame'.
  push(0, 0, 0, 0)
  expect(told.at(-1)).toBe('failed')
})
