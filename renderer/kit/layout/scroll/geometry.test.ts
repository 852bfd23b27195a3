/*
 * Checks the scroll arithmetic with plain numbers and no laid-out elements; only the wheel modes
 * need the browser's `WheelEvent` constants. Most cases share a view of 200 over content of 1000,
 * which leaves 800 to scroll. On a track of 200 the thumb is then 40 long with 160 free, so one
 * pixel of thumb stands for five of content.
 */
import { expect, it } from 'vitest'
import {
  nextStickToEnd,
  releasesStickToEnd,
  scrollbarVisible,
  scrollEdges,
  thumbDragPosition,
  thumbGeometry,
  trackJumpPosition,
  trackPageStep,
  trackPressSide,
  wheelDeltaPixels,
} from './geometry.ts'

const at = (position: number, scroll = 1000) => ({ position, client: 200, scroll })

// In the middle: 200 * 200 / 1000 = 40, and 160 * 400 / 800 = 80. The huge list would get 0.4, so
// the minimum of 16 holds, but the track of 10 cuts even that minimum down.
it.each([
  ['in the middle', at(400), 200, { size: 40, offset: 80 }],
  ['of a huge list', at(0, 100_000), 200, { size: 16, offset: 0 }],
  ['pulled beyond the end', at(5000), 200, { size: 40, offset: 160 }],
  ['on a track shorter than itself', at(400), 10, { size: 10, offset: 0 }],
  ['without a track', at(400), 0, { size: 0, offset: 0 }],
])('places the thumb %s', (_, metrics, track, thumb) => {
  expect(thumbGeometry(metrics, track)).toEqual(thumb)
})

// An overflow of 0.5 counts as none, so both edges are reached at once. At 799.5 the end is
// reached too, yet progress stays just short of 1.
it.each([
  [at(400), { before: 400, after: 400, atStart: false, atEnd: false, progress: 0.5 }],
  [at(0, 200.5), { before: 0, after: 0, atStart: true, atEnd: true, progress: 0 }],
  [at(799.5), { before: 799.5, after: 0.5, atStart: false, atEnd: true, progress: 799.5 / 800 }],
])('tells how much lies before and after: %#', (metrics, edges) => {
  expect(scrollEdges(metrics)).toEqual(edges)
})

it('turns what the hand does into a position', () => {
  expect(thumbDragPosition(0, 80, at(0), 200)).toBe(400)
  // 700 + 400 would be 1100, so the result stops at 800.
  expect(thumbDragPosition(700, 80, at(700), 200)).toBe(800)
  // A thumb of 16 fills this track; with nothing free the start comes back unchanged.
  expect(thumbDragPosition(123, 80, at(123), 16)).toBe(123)
  expect(trackJumpPosition(100, at(0), 200)).toBe(400)
  // Both rims, 80 and 120, belong to the thumb.
  expect([79, 80, 120, 121].map((point) => trackPressSide(point, { size: 40, offset: 80 }))).toEqual([-1, 0, 0, 1])
  expect([300, 0].map(trackPageStep)).toEqual([263, 1])
  expect([0, 1, 2].map((mode) => wheelDeltaPixels(3, mode, 200))).toEqual([3, 48, 600])
})

it.each([
  // type, overflow hovering scrolling dragging, shown
  ['always', '', true],
  ['auto', '', false],
  ['auto', 'overflow', true],
  ['hover', 'overflow', false],
  ['hover', 'overflow hovering', true],
  ['hover', 'hovering scrolling', false],
  ['scroll', 'overflow hovering', false],
  ['scroll', 'overflow scrolling', true],
  ['scroll', 'overflow dragging', true],
] as const)('a bar of type %s with "%s" shows: %s', (type, on, shown) => {
  const has = (word: string) => on.split(' ').includes(word)
  const needs = {
    overflow: has('overflow'),
    hovering: has('hovering'),
    scrolling: has('scrolling'),
    dragging: has('dragging'),
  }
  expect(scrollbarVisible(type, needs)).toBe(shown)
})

it('leaves the end on the way up, and holds it again on the way down', () => {
  const next = (sticking: boolean, delta: number, after: number) => nextStickToEnd(sticking, { delta, after })
  // Without a move up, growth of 50 below doesn't let go.
  expect([next(true, -5, 5), next(true, -5, 0), next(true, 5, 50)]).toEqual([false, true, true])
  expect([next(false, 5, 0.5), next(false, 5, 5), next(false, -5, 0)]).toEqual([true, false, false])
  const keys = ['ArrowUp', 'Home', ' ', 'ArrowDown']
  expect(keys.map((key) => releasesStickToEnd(key, false, false))).toEqual([true, true, false, false])
  expect([releasesStickToEnd(' ', true, false), releasesStickToEnd('ArrowUp', false, true)]).toEqual([true, false])
})
