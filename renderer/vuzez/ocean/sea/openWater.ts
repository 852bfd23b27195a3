/** Where there is room in the water: between words and panels, and away from the pointer. */
import type { OceanMask } from './draw.ts'

/** So near to the pointer nothing swims. */
export const SHYNESS = 56

export interface Water {
  width: number
  height: number
  mask: OceanMask
  pointer: { x: number; y: number } | null
}

interface Lane {
  y: number
  start: number
  end: number
}

const isClosed = ({ cols, rows, data }: OceanMask, column: number, row: number) =>
  column >= 0 && column < cols && row >= 0 && row < rows && (data[row * cols + column]! & 1) === 1

export function fitsOpenWater({ width, height, mask, pointer }: Water, x0: number, y0: number, x1: number, y1: number) {
  const [left, top, right, bottom] = [Math.max(0, x0), Math.max(0, y0), Math.min(width, x1), Math.min(height, y1)]
  if (left >= right || top >= bottom) return false
  if (pointer) {
    const isBeside = pointer.x > left - SHYNESS && pointer.x < right + SHYNESS
    if (isBeside && pointer.y > top - SHYNESS && pointer.y < bottom + SHYNESS) return false
  }
  const last = (edge: number) => Math.floor((edge - 0.01) / mask.cell)
  for (let row = Math.floor(top / mask.cell); row <= last(bottom); row++) {
    for (let column = Math.floor(left / mask.cell); column <= last(right); column++) {
      if (isClosed(mask, column, row)) return false
    }
  }
  return true
}

/** The lowest stretch between two columns that is free over such a height: where it ends. */
export function openWaterBottom({ height, mask }: Water, x0: number, x1: number, needed: number): number | null {
  const within = (x: number) => Math.min(mask.cols - 1, Math.max(0, Math.floor(x / mask.cell)))
  const [first, last] = [within(x0), within(x1)]
  let free = 0
  for (let row = mask.rows - 1; row >= 0; row--) {
    free++
    for (let column = first; column <= last; column++) if (isClosed(mask, column, row)) free = 0
    if (free * mask.cell >= needed) return Math.min(height, (row + free) * mask.cell)
  }
  return null
}

/** The lowest lane of such a height that is wide enough, or else the widest there is. */
export function findVisitLane(water: Water, tall: number, wanted: number): Lane | null {
  const { width, height, mask } = water
  let widest: Lane | null = null
  for (let y = height - 16 - tall; y >= 0.2 * height; y -= 8) {
    let start = 0
    for (let column = 0; column <= mask.cols; column++) {
      const x = column * mask.cell
      if (column < mask.cols && fitsOpenWater(water, x, y, x + mask.cell, y + tall)) continue
      const end = Math.min(width, x)
      if (end - start > (widest ? widest.end - widest.start : 0)) widest = { y, start, end }
      start = x + mask.cell
    }
    if (widest && widest.end - widest.start >= wanted) return widest
  }
  return widest
}
