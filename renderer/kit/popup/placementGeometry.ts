/** Where a popup goes, as arithmetic on rectangles. */

export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

export type Side = 'top' | 'bottom' | 'left' | 'right'
export type Align = 'start' | 'center' | 'end'

/** Sides may also follow the direction of the text. */
export type RequestedSide = Side | 'start' | 'end'

interface Size {
  width: number
  height: number
}

interface Offsets {
  /** Between anchor and popup. */
  sideOffset: number
  /** Along the anchor, away from the aligned edge. */
  alignOffset: number
}

export interface PlacementRequest extends Offsets {
  side: RequestedSide
  align: Align
  /** Kept free at the edges of the window. */
  collisionPadding: number
  rtl: boolean
}

export function physicalSide(side: RequestedSide, rtl = false): Side {
  if (side !== 'start' && side !== 'end') return side
  return (side === 'start') === rtl ? 'right' : 'left'
}

const OPPOSITE: Record<Side, Side> = { top: 'bottom', bottom: 'top', left: 'right', right: 'left' }

export const isVertical = (side: Side) => side === 'top' || side === 'bottom'

const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high))

/** Along one axis: the beginning of something that long, aligned to what begins at `start`. */
function alignTo(start: number, length: number, own: number, align: Align, offset: number): number {
  if (align === 'start') return start + offset
  return align === 'end' ? start + length - own - offset : start + (length - own) / 2 + offset
}

export function placeOnSide(anchor: Rect, size: Size, side: Side, align: Align, offsets: Offsets) {
  const { sideOffset, alignOffset } = offsets
  const x = () => alignTo(anchor.x, anchor.width, size.width, align, alignOffset)
  const y = () => alignTo(anchor.y, anchor.height, size.height, align, alignOffset)
  if (side === 'bottom') return { x: x(), y: anchor.y + anchor.height + sideOffset }
  if (side === 'top') return { x: x(), y: anchor.y - size.height - sideOffset }
  if (side === 'right') return { x: anchor.x + anchor.width + sideOffset, y: y() }
  return { x: anchor.x - size.width - sideOffset, y: y() }
}

/** The wanted side, or the opposite one when less of the popup is cut off there; then moved along into the window. */
export function computePlacement(anchor: Rect, size: Size, viewport: Rect, request: PlacementRequest) {
  const { align, collisionPadding: padding, rtl, sideOffset } = request
  const wanted = physicalSide(request.side, rtl)
  const mirrored = rtl && isVertical(wanted) && align !== 'center'
  const physicalAlign = mirrored ? (align === 'start' ? 'end' : 'start') : align
  const inside = {
    left: viewport.x + padding,
    top: viewport.y + padding,
    right: viewport.x + viewport.width - padding,
    bottom: viewport.y + viewport.height - padding,
  }

  const on = (side: Side) => {
    const place = placeOnSide(anchor, size, side, physicalAlign, request)
    const overflow = {
      top: inside.top - place.y,
      bottom: place.y + size.height - inside.bottom,
      left: inside.left - place.x,
      right: place.x + size.width - inside.right,
    }[side]
    return { side, place, overflow }
  }
  let best = on(wanted)
  if (best.overflow > 0) {
    const other = on(OPPOSITE[wanted])
    if (other.overflow < best.overflow) best = other
  }

  const { side, place } = best
  const vertical = isVertical(side)
  const x = vertical ? shift(place.x, size.width, inside.left, inside.right, anchor.x, anchor.width) : place.x
  const y = vertical ? place.y : shift(place.y, size.height, inside.top, inside.bottom, anchor.y, anchor.height)
  const room = {
    top: anchor.y - sideOffset - inside.top,
    bottom: inside.bottom - (anchor.y + anchor.height + sideOffset),
    left: anchor.x - sideOffset - inside.left,
    right: inside.right - (anchor.x + anchor.width + sideOffset),
  }[side]
  const available = {
    width: Math.max(0, vertical ? inside.right - inside.left : room),
    height: Math.max(0, vertical ? room : inside.bottom - inside.top),
  }
  return { x, y, side, align, available }
}

/** Into the window, but never so far that it no longer touches its anchor. */
function shift(at: number, length: number, low: number, high: number, anchor: number, anchorLength: number): number {
  const moved = clamp(at, low, high - length)
  return moved === at ? at : clamp(moved, anchor - length, anchor + anchorLength)
}

// What points at the anchor ---------------------------------------------------------------------------------------------

interface Placed {
  anchor: Rect
  /** Where the popup lies now. */
  popup: Rect
  side: Side
  align: Align
  rtl: boolean
}

/** The point of the popup's edge, from its corner, out of which it grows. */
export function growthPoint({ anchor, popup, side, align, rtl }: Placed): { x: number; y: number } {
  if (isVertical(side)) {
    const along = { start: rtl ? 1 : 0, center: 0.5, end: rtl ? 0 : 1 }[align]
    return { x: anchor.x + along * anchor.width - popup.x, y: side === 'bottom' ? 0 : popup.height }
  }
  const along = { start: 0, center: 0.5, end: 1 }[align]
  return { x: side === 'right' ? 0 : popup.width, y: anchor.y + along * anchor.height - popup.y }
}

/** Along the popup's edge, inside its borders. */
export interface EdgeRequest {
  /** The middle of the anchor, from the beginning of the edge. */
  centre: number
  edgeLength: number
  popupLength: number
  arrowLength: number
  /** Kept free at both ends. */
  padding: number
}

export const arrowPoint = ({ centre, edgeLength, padding }: EdgeRequest) =>
  Math.round(clamp(centre, padding, Math.max(padding, edgeLength - padding)))

/** Where the arrow begins, and whether it can't reach the middle of the anchor. */
export function placeArrow({ centre, popupLength, arrowLength, padding }: EdgeRequest) {
  const wanted = centre - arrowLength / 2
  const offset = Math.round(clamp(wanted, padding, popupLength - arrowLength - padding))
  return { offset, clamped: Math.abs(offset - wanted) > 0.5 }
}

// Transforms -----------------------------------------------------------------------------------------------------------

/** The size that the layout gave an element. Not every one is known to fractions of a pixel. */
export interface LayoutSize extends Size {
  exactWidth?: boolean
  exactHeight?: boolean
}

export type TransformStyle = Pick<
  CSSStyleDeclaration,
  'transform' | 'transformOrigin' | 'translate' | 'rotate' | 'scale'
>

type Point = [x: number, y: number]

const listOf = (text: string) => (text && text !== 'none' ? text.split(/\s+/) : [])
const numberOf = (text: string | undefined, otherwise: number) => {
  const value = Number.parseFloat(text ?? '')
  return Number.isFinite(value) ? value : otherwise
}

/**
 * A popup is measured while it grows into place. Finds where it would lie without its own transforms, and by how much
 * the elements around it scale it.
 */
export function measurePopupTransform(rect: Rect, layout: LayoutSize, style: TransformStyle) {
  const map = ownTransform(layout, style)
  const corners = [map(0, 0), map(layout.width, 0), map(0, layout.height), map(layout.width, layout.height)]
  const axis = (at: 0 | 1, start: number, measured: number, exact: boolean | undefined) => {
    const values = corners.map((corner) => corner[at])
    const low = Math.min(...values)
    const extent = Math.max(...values) - low
    const scaled = extent > 0.01 && Math.abs(measured - extent) >= (exact ? 0.05 : 1)
    const scale = scaled ? measured / extent : 1
    return { start: start - scale * low, scale }
  }
  const x = axis(0, rect.x, rect.width, layout.exactWidth)
  const y = axis(1, rect.y, rect.height, layout.exactHeight)
  return { x: x.start, y: y.start, scale: { x: x.scale, y: y.scale } }
}

/** Maps a point of the untransformed box as the element's own styles do. */
function ownTransform(layout: Size, style: TransformStyle): (x: number, y: number) => Point {
  const [originX, originY] = listOf(style.transformOrigin)
  const ox = numberOf(originX, 0)
  const oy = numberOf(originY, 0)
  const [translateX, translateY] = listOf(style.translate)
  const tx = lengthOf(translateX, layout.width)
  const ty = lengthOf(translateY, layout.height)
  const [scaleX, scaleY] = listOf(style.scale)
  const sx = numberOf(scaleX, 1)
  const sy = numberOf(scaleY, sx)
  const [[r11, r12], [r21, r22]] = rotationOf(style.rotate)
  const { a, b, c, d, e, f, p1, p2, p3 } = matrixOf(style.transform)
  return (x, y) => {
    const [dx, dy] = [x - ox, y - oy]
    const w = p1 * dx + p2 * dy + p3 || 1
    const u = (sx * (a * dx + c * dy + e)) / w
    const v = (sy * (b * dx + d * dy + f)) / w
    return [ox + tx + r11 * u + r12 * v, oy + ty + r21 * u + r22 * v]
  }
}

const lengthOf = (text: string | undefined, whole: number) =>
  text?.endsWith('%') ? (numberOf(text, 0) / 100) * whole : numberOf(text, 0)

const AXES: Record<string, [number, number, number]> = { x: [1, 0, 0], y: [0, 1, 0], z: [0, 0, 1] }

/** What the plane of the page sees of a rotation in space. */
function rotationOf(rotate: string): [Point, Point] {
  const words = listOf(rotate)
  const angle = radians(words.pop())
  const given = AXES[words[0] ?? 'z'] ?? words.map(Number)
  const length = Math.hypot(...given) || 1
  const [ax = 0, ay = 0, az = 0] = given.map((value) => value / length)
  const cos = Math.cos(angle)
  const sin = Math.sin(angle)
  return [
    [cos + (1 - cos) * ax ** 2, (1 - cos) * ax * ay - sin * az],
    [(1 - cos) * ax * ay + sin * az, cos + (1 - cos) * ay ** 2],
  ]
}

function radians(text = '0'): number {
  const value = numberOf(text, 0)
  if (text.endsWith('turn')) return value * 2 * Math.PI
  if (text.endsWith('grad')) return (value * Math.PI) / 200
  return text.endsWith('rad') ? value : (value * Math.PI) / 180
}

function matrixOf(transform: string) {
  const m = (transform.match(/\((.*)\)/)?.[1] ?? '1,0,0,1,0,0').split(',').map(Number)
  const flat = m.length === 16 ? [0, 1, 4, 5, 12, 13].map((at) => m[at]!) : m
  const [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0] = flat
  const [p1, p2, p3] = m.length === 16 ? [m[3]!, m[7]!, m[15]!] : [0, 0, 1]
  return { a, b, c, d, e, f, p1, p2, p3 }
}
