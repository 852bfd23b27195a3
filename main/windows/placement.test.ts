/*
 * Checks window placement as text: `read` turns "900x600 at 30,40" into a place and `text` turns
 * the result back, so a table row shows input and outcome alike. `one` and `left` serve as
 * displays.
 */
import { expect, test } from 'vitest'
import { cascadeWindowBounds, clampZoom, fitWindowBounds, type Place } from './placement.ts'

const text = ({ x, y, width, height, maximized }: Place) =>
  `${width}x${height} at ${x},${y}${maximized ? ' maximized' : ''}`
const read = (place: string) => {
  const [width, height, x, y] = place.match(/-?[\d.]+/g)!.map(Number) as [number, number, number, number]
  return { x, y, width, height, maximized: place.endsWith('maximized') }
}
const one = read('1440x860 at 0,0')
const left = read('1000x700 at -1000,100')

// At x 1350 just 90 of the 900 pixels lie on `one`, under the 100 needed, so the window starts
// afresh in the middle: (1440 - 1280) / 2 = 80 and (860 - 820) / 2 = 20.
test.each([
  // Where it stood, the displays of today, where it comes.
  [null, [], '1280x820 at 0,0'],
  [null, [one], '1280x820 at 80,20'],
  [null, [left], '1000x700 at -1000,100'],
  ['900x600 at 30,40', [one], '900x600 at 30,40'],
  ['900x600 at 30,40 maximized', [one], '900x600 at 30,40 maximized'],
  ['300x200 at 30,40', [one], '720x480 at 30,40'],
  ['3000x2000 at 0,0', [one], '1440x860 at 0,0'],
  ['900x600 at -900,40 maximized', [one], '1280x820 at 80,20 maximized'],
  ['900x600 at -900,120', [one, left], '900x600 at -900,120'],
  ['900x600 at 1350,0', [one], '1280x820 at 80,20'],
  ['900x600 at 100,-50', [one], '900x600 at 100,0'],
  ['900.4x600.5 at 10.5,-0.5', [one], '900x601 at 11,0'],
])('a window that stood %s', (source, areas, place) => {
  expect(text(fitWindowBounds(source === null ? null : read(source), areas))).toBe(place)
})

// A distance of 16 still counts as covering, so in the third row 100,100 gives way to 128,128,
// which the second window covers, and then to 156,156. In the fourth, 558 + 900 passes 1440, so x
// begins again at 28.
test.each([
  ['900x600 at 100,100', ['900x600 at 300,100'], '900x600 at 100,100'],
  ['900x600 at 100,100', ['900x600 at 100,100'], '900x600 at 128,128'],
  ['900x600 at 100,100', ['900x600 at 116,100', '900x600 at 128,130'], '900x600 at 156,156'],
  ['900x600 at 530,100', ['900x600 at 530,100'], '900x600 at 28,128'],
  ['900x600 at 100,250', ['900x600 at 100,250'], '900x600 at 128,28'],
  ['900x600 at 100,100 maximized', ['900x600 at 100,100'], '900x600 at 100,100 maximized'],
])('a new window at %s beside %j', (place, others, moved) => {
  expect(text(cascadeWindowBounds(read(place), others.map(read), [one]))).toBe(moved)
})

test.each([
  [7, 4],
  [0.1, 0.5],
  [1.236, 1.24],
  [Number.NaN, 1],
  [undefined, 1],
])('zoom %j begins as %j', (kept, begins) => expect(clampZoom(kept)).toBe(begins))
