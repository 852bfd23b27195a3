/** Where the page lies in its stage, and how large it thinks it is. */

export const viewportPresets = {
  full: null,
  tablet: { width: 768, height: 1024 },
  phone: { width: 390, height: 844 },
} as const

export type ViewportPreset = keyof typeof viewportPresets

export interface Viewport {
  preset: ViewportPreset
  isLandscape: boolean
}

/** Around a page that is smaller than the stage. */
const margin = 16
const leastZoom = 0.25

export interface Placement {
  /** In the stage. */
  x: number
  y: number
  width: number
  height: number
  logicalWidth: number
  logicalHeight: number
  /** There is no room for all of it at its own size. */
  clamped: boolean
  zoomFactor: number
}

export function placeBrowserView(
  stage: { width: number; height: number },
  { preset, isLandscape }: Viewport,
): Placement {
  const size = viewportPresets[preset]
  // Full has no size of its own, so the page takes the whole stage without a margin. The box may
  // keep a fraction while the logical size is rounded: a stage 500.5 wide gives 501.
  if (!size) {
    const width = Math.max(0, stage.width)
    const height = Math.max(0, stage.height)
    const logical = { logicalWidth: Math.round(width), logicalHeight: Math.round(height) }
    return { x: 0, y: 0, width, height, ...logical, clamped: false, zoomFactor: 1 }
  }
  const [logicalWidth, logicalHeight] = isLandscape ? [size.height, size.width] : [size.width, size.height]
  const room = { width: Math.max(0, stage.width - margin), height: Math.max(0, stage.height - margin) }
  const centred = (width: number, height: number, zoomFactor: number, clamped: boolean): Placement => ({
    ...{ x: (stage.width - width) / 2, y: (stage.height - height) / 2, width, height },
    ...{ logicalWidth, logicalHeight, clamped, zoomFactor },
  })
  if (room.width >= logicalWidth && room.height >= logicalHeight) return centred(logicalWidth, logicalHeight, 1, false)
  // With no room on one side nothing can show. Without this line the least zoom could still give a
  // box that has a height and no width.
  if (room.width === 0 || room.height === 0) return centred(0, 0, 1, true)
  // For an upright tablet in a stage of 500 × 700, room is 484 × 684. The width gives about 0.630
  // and the height 0.668; the smaller one counts, so the scale is 0.63 and the box 484 × 645.
  const fits = Math.min(room.width / logicalWidth, room.height / logicalHeight)
  const scale = Math.max(leastZoom, Math.min(1, Math.round(fits * 1000) / 1000))
  // Rounding or the least zoom can ask for more than there is: an upright phone in a room 50 wide
  // has scale 0.25 and wants 98, but gets 50.
  const width = Math.min(room.width, Math.round(logicalWidth * scale))
  const height = Math.min(room.height, Math.round(logicalHeight * scale))
  return centred(width, height, scale, true)
}
