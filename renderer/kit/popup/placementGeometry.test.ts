/*
 * Checks the arithmetic of placement, first on plain rectangles, then against the browser. The
 * first half runs computePlacement and placeArrow in a window of 1000 by 800 and needs no DOM. The
 * second half gives real elements transforms, measures them and expects measurePopupTransform to
 * recover the place that the layout gave them.
 */
import { describe, expect, it } from 'vitest'
import {
  type Align,
  computePlacement,
  measurePopupTransform,
  physicalSide,
  placeArrow,
  type Rect,
  type RequestedSide,
} from './placementGeometry.ts'

const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height })
/**
 * With the padding of 8 that place sets, popups have the span from 8 to 992 across and from 8 to
 * 792 down.
 */
const viewport = rect(0, 0, 1000, 800)

interface Given {
  side?: RequestedSide
  align?: Align
  size?: [number, number]
  rtl?: boolean
  sideOffset?: number
  alignOffset?: number
}

/**
 * Fills in defaults and puts side, alignment, corner and room into one text, so that each row
 * checks them all together. The alignment told is the requested one, also where right to left
 * mirrors it.
 */
function place(anchor: Rect, { size = [200, 100], ...given }: Given = {}) {
  const { x, y, side, align, available } = computePlacement(anchor, { width: size[0], height: size[1] }, viewport, {
    ...{ side: 'bottom', align: 'start', sideOffset: 4, alignOffset: 0, collisionPadding: 8, rtl: false },
    ...given,
  })
  return `${side} ${align} ${x},${y} room ${available.width}x${available.height}`
}

/**
 * Far enough from the edges that the usual popup of 200 by 100 fits on each side without being
 * moved.
 */
const middle = rect(400, 300, 100, 20)

describe('a popup beside its anchor', () => {
  // The first row: 300 + 20 + 4 puts the popup at 324, leaving 792 - 324 = 468 below. With the
  // anchor at 700 the popup would end at 824, 32 too far, while above it fits, so it flips to 700
  // - 100 - 4 = 596. Equal overflow keeps the wanted side. The anchor at -300 shows the limit of
  // moving inwards: the popup stops at -250, where it still touches the anchor's edge.
  it.each<[string, Rect, Given, string]>([
    ['below, left edges in line', middle, {}, 'bottom start 400,324 room 984x468'],
    ['above, centred', middle, { side: 'top', align: 'center' }, 'top center 350,196 room 984x288'],
    ['right, bottom edges in line', middle, { side: 'right', align: 'end' }, 'right end 504,220 room 488x784'],
    ['left, moved inwards', middle, { side: 'left', alignOffset: 5 }, 'left start 196,305 room 388x784'],
    ['from the end, moved inwards', middle, { align: 'end', alignOffset: 5 }, 'bottom end 295,324 room 984x468'],

    ['flips where less is cut off', rect(400, 700, 100, 20), {}, 'top start 400,596 room 984x688'],
    ['flips only for less', rect(400, 500, 100, 20), { size: [200, 700] }, 'top start 400,-204 room 984x488'],
    [
      'stays when both cut off as much',
      rect(400, 390, 100, 20),
      { size: [200, 500] },
      'bottom start 400,414 room 984x378',
    ],
    ['flips to the side', rect(900, 300, 50, 20), { side: 'right' }, 'left start 696,300 room 888x784'],

    ['moves into the window', rect(900, 300, 50, 20), {}, 'bottom start 792,324 room 984x468'],
    ['too wide, begins at the edge', rect(400, 300, 50, 20), { size: [1200, 100] }, 'bottom start 8,324 room 984x468'],
    ['never lets go of its anchor', rect(-300, 300, 50, 20), {}, 'bottom start -250,324 room 984x468'],

    ['right to left: starts at the right', middle, { rtl: true }, 'bottom start 300,324 room 984x468'],
    ['right to left: ends at the left', middle, { rtl: true, align: 'end' }, 'bottom end 400,324 room 984x468'],
    [
      'right to left: the start side is the right one',
      middle,
      { rtl: true, side: 'start' },
      'right start 504,300 room 488x784',
    ],
    [
      'right to left: the end side is the left one',
      middle,
      { rtl: true, side: 'end' },
      'left start 196,300 room 388x784',
    ],
  ])('%s', (_, anchor, given, expected) => expect(place(anchor, given)).toBe(expected))

  it('knows the sides of the text', () => {
    // Without a direction the text counts as left to right, and sides that are already physical
    // pass through unchanged.
    expect([physicalSide('start'), physicalSide('end'), physicalSide('top', true)]).toEqual(['left', 'right', 'top'])
  })
})

describe('an arrow', () => {
  // The arrow's start is the centre less half its length: 50 gives 45. It may lie between the
  // padding of 6 and 100 - 10 - 6 = 84, so a centre of 98, which wants 93, stops at 84 and counts
  // as clamped.
  it.each([
    ['points at the middle', 50, { offset: 45, clamped: false }],
    ['stops before the end', 98, { offset: 84, clamped: true }],
    ['stops before the beginning', 3, { offset: 6, clamped: true }],
  ])('%s', (_, centre, expected) => {
    const arrow = placeArrow({ centre, edgeLength: 100, popupLength: 100, arrowLength: 10, padding: 6 })
    expect(arrow).toEqual(expected)
  })
})

// The browser itself is the reference: whatever the styles say, the element lies where it would without them.
describe('the place without transforms', () => {
  it.each([
    ['none', ''],
    ['growing', 'scale: 0.97; transform-origin: 18px 0'],
    ['moved and scaled', 'translate: 50% 10px; scale: 0.5 2'],
    ['turned', 'rotate: 30deg'],
    ['turned in other units', 'rotate: 0.1turn'],
    ['turned around an axis', 'rotate: 1 1 0 40deg'],
    ['by a matrix', 'transform: rotate(20deg) translateX(30px) skewX(10deg)'],
    ['all at once', 'translate: -20px; rotate: x 20deg; scale: 1.5; transform: translateY(10px) rotate(5deg)'],
    ['in space', 'transform: perspective(400px) rotateY(30deg)'],
  ])('%s', (_, style) => {
    // The same fixed box each time: whatever transform is added, the answer must be its left of
    // 120, its top of 80 and a scale of 1.
    document.body.innerHTML = `<div style="position: fixed; left: 120px; top: 80px; width: 150px; height: 60px; ${style}"></div>`
    const el = document.body.firstElementChild!
    // Exact sizes let a difference of 0.05 pixels count as scaling from around; otherwise it takes
    // a whole pixel.
    const layout = { width: 150, height: 60, exactWidth: true, exactHeight: true }
    const { x, y, scale } = measurePopupTransform(el.getBoundingClientRect(), layout, getComputedStyle(el))
    // Rounded to hundredths, as angles and matrices leave small remainders.
    expect([x, y, scale.x, scale.y].map((value) => Math.round(value * 100) / 100)).toEqual([120, 80, 1, 1])
  })

  it('tells the scale of what is around', () => {
    document.body.innerHTML = `<div style="position: absolute; left: 0; top: 0; scale: 0.5; transform-origin: 0 0">
      <b style="position: absolute; left: 100px; top: 40px; width: 150px; height: 60px; scale: 0.9"></b></div>`
    const el = document.querySelector('b')!
    const layout = { width: 150, height: 60, exactWidth: true, exactHeight: true }
    // Only the outer scale may be reported. The box's own 0.9 around its middle makes it 135 wide,
    // beginning 7.5 further in; measured are 67.5, so the scale is 0.5. Its left edge is seen at
    // 53.75, and 53.75 - 0.5 * 7.5 gives 50.
    const { x, y, scale } = measurePopupTransform(el.getBoundingClientRect(), layout, getComputedStyle(el))
    expect([x, y, scale.x, scale.y].map((value) => Math.round(value * 100) / 100)).toEqual([50, 20, 0.5, 0.5])
  })
})
