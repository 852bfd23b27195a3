/** Boxes that a person draws on a picture, in its own pixels. */
import { ATTACHMENT_LIMITS, type MessageImage } from '#core/records/images.ts'

export interface Point {
  x: number
  y: number
}

export interface Box extends Point {
  width: number
  height: number
}

const longestSide = 1600

/** As large as the agent needs it. */
export function scaleForAnnotation({ width, height }: { width: number; height: number }) {
  // Zero would make the division below infinite, so an empty picture stops here.
  if (width <= 0 || height <= 0) throw new Error('An empty picture')
  // Never above 1, so a small picture isn't enlarged. 3200 × 2000 becomes 1600 × 1000; 5000 × 1
  // keeps a height of 1 instead of rounding to 0.
  const factor = Math.min(1, longestSide / Math.max(width, height))
  return { width: Math.max(1, Math.round(width * factor)), height: Math.max(1, Math.round(height * factor)) }
}

/**
 * The corners may come in any order, so a box drawn up and to the left has positive sizes too.
 */
export const boxBetween = (a: Point, b: Point): Box => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  width: Math.abs(a.x - b.x),
  height: Math.abs(a.y - b.y),
})

/** A slip of the hand is no box. */
export const isBox = ({ width, height }: Box): boolean => width >= 2 && height >= 2

export function clampTo({ width, height }: { width: number; height: number }, { x, y }: Point): Point {
  // The far edge belongs to the range: x may equal the width.
  return { x: Math.max(0, Math.min(x, width)), y: Math.max(0, Math.min(y, height)) }
}

/** Seen on any page, whatever its colours. */
const strokes = [
  ['#fff', 2],
  ['#b91c1c', 0],
] as const

export function drawBoxes(
  canvas: HTMLCanvasElement,
  picture: CanvasImageSource,
  boxes: readonly Box[],
  cursor: Point | null,
): void {
  const { width, height } = canvas
  const context = canvas.getContext('2d')!
  // Grows with the picture: 5 at a width of 1600, and 2 from small ones.
  const line = Math.max(2, Math.round(width / 320))
  // Comes first, as it covers the boxes of the last painting.
  context.drawImage(picture, 0, 0, width, height)
  // White goes under all boxes before red goes over them. At a line of 5 it is 7 wide and leaves a
  // rim of 1 on either side, and no white edge crosses a red one.
  for (const [colour, more] of strokes) {
    context.strokeStyle = colour
    context.lineWidth = line + more
    for (const box of boxes) context.strokeRect(box.x, box.y, box.width, box.height)
    if (!cursor) continue
    const arm = 5 * line
    context.beginPath()
    context.moveTo(cursor.x - arm, cursor.y)
    context.lineTo(cursor.x + arm, cursor.y)
    context.moveTo(cursor.x, cursor.y - arm)
    context.lineTo(cursor.x, cursor.y + arm)
    context.stroke()
  }
}

/** Null when it is too heavy for a message. */
export function encodePicture(canvas: HTMLCanvasElement): MessageImage | null {
  // Base64 makes 4 characters of each 3 bytes begun: a limit of 10 bytes would allow 16
  // characters.
  const most = Math.ceil(ATTACHMENT_LIMITS.bytes / 3) * 4
  for (const mime of ['image/png', 'image/jpeg'] as const) {
    const dataBase64 = canvas.toDataURL(mime, 0.84).split(',')[1] ?? ''
    // PNG is preferred, and JPEG gets its turn when PNG is too long. An empty result counts as
    // none.
    if (dataBase64 && dataBase64.length <= most) return { mime, dataBase64 }
  }
  return null
}
