/*
 * Checks the grace area with a faked clock: which pointer paths count as heading for a submenu,
 * and when a resting pointer ends the way. Each row of the table starts a new area at 80,50, feeds
 * it the points in order and joins the answers into one string to compare. The last test moves the
 * clock by hand to reach the rest timeout.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPointerGraceArea } from './graceArea.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * From 80,50 to the right one, the near edge is x 100 with ends at y -8 and 108, the margin of 8
 * included. Halfway, at x 90, y may run from 21 to 79, so 90,85 is out.
 */
const places = {
  right: { left: 100, top: 0, right: 200, bottom: 100 },
  left: { left: -100, top: 0, right: 60, bottom: 100 },
  below: { left: 0, top: 80, right: 100, bottom: 180 },
}

/** The pointer leaves its entry at 80,50 and goes on from point to point. */
it.each<[what: string, submenu: keyof typeof places, way: string, stays: string]>([
  ['straight on', 'right', '90,50 100,50', 'yes yes'],
  ['down to the far corner', 'right', '90,78 99,105', 'yes yes'],
  ['steeper than to the corner', 'right', '90,85', 'no'],
  ['up, past its top by a little', 'right', '99,-4', 'yes'],
  ['a trembling hand', 'right', '90,50 89,50 90,50', 'yes yes yes'],
  ['back again', 'right', '90,50 88,50', 'yes no'],
  ['away from it', 'right', '70,50', 'no'],
  ['a submenu on the left', 'left', '70,50 62,90', 'yes yes'],
  ['away from one on the left', 'left', '90,50', 'no'],
  ['a submenu below', 'below', '60,70 30,79', 'yes yes'],
  ['beside the one below', 'below', '20,55', 'no'],
])('%s', (_, submenu, way, stays) => {
  const area = createPointerGraceArea()
  const to = { getBoundingClientRect: () => places[submenu] }
  area.start({ x: 80, y: 50 }, to, submenu === 'below' ? 'y' : 'x')
  const answers = way.split(' ').map((point) => {
    const [x, y] = point.split(',').map(Number) as [number, number]
    return area.contains({ x, y }, () => {}) ? 'yes' : 'no'
  })
  expect(answers.join(' ')).toBe(stays)
})

it('ends where the pointer rests, once', () => {
  const area = createPointerGraceArea()
  const rested = vi.fn()
  const to = { getBoundingClientRect: () => places.right }
  area.start({ x: 80, y: 50 }, to)
  area.contains({ x: 85, y: 50 }, rested)
  // Each point starts the 300 ms anew, so 299 and 299 pass without a rest; one more ends it.
  vi.advanceTimersByTime(299)
  area.contains({ x: 90, y: 50 }, rested)
  vi.advanceTimersByTime(299)
  expect([rested.mock.calls.length, area.active()]).toEqual([0, true])
  vi.advanceTimersByTime(1)
  expect([rested.mock.calls.length, area.active(), area.contains({ x: 91, y: 50 }, rested)]).toEqual([1, false, false])
  // What another way has begun isn't ended by the last one's rest.
  area.start({ x: 80, y: 50 }, to)
  // Starting again clears this point's timer, so rested stays at one call after 1000 ms.
  area.contains({ x: 85, y: 50 }, rested)
  area.start({ x: 80, y: 50 }, to)
  vi.advanceTimersByTime(1000)
  expect([rested.mock.calls.length, area.active()]).toEqual([1, true])
})
