/*
 * Checks single points against the area around a small trigger and a wider popup 30 px below it,
 * with the default margin.
 */
import { expect, it } from 'vitest'
import { hoverSafeArea } from './hoverArea.ts'

const trigger = { x: 100, y: 100, width: 40, height: 20 }
const below = { x: 0, y: 150, width: 300, height: 100 }

// The margin of 4 puts the trigger's corner at 96, 96, so 97, 97 is inside.
it.each([
  ['in the trigger', 120, 110, true],
  ['in the popup', 290, 240, true],
  ['in the gap between them', 120, 135, true],
  ['on the diagonal to a far corner', 210, 140, true],
  ['just outside the trigger, within reach', 97, 97, true],
  ['beside the trigger', 170, 100, false],
  ['above the trigger', 120, 90, false],
  ['beyond the popup', 305, 200, false],
])('%s', (_, x, y, inside) => expect(hoverSafeArea(trigger, below)(x, y)).toBe(inside))
