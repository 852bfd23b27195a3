/** Reads what the place of a popup depends on, and works out what to write. */
import type { PopupAnchor } from '#renderer/kit/core/types.ts'
import {
  type Align,
  arrowPoint,
  computePlacement,
  type EdgeRequest,
  growthPoint,
  isVertical,
  type LayoutSize,
  measurePopupTransform,
  physicalSide,
  placeArrow,
  type Rect,
  type RequestedSide,
} from './placementGeometry.ts'

export interface PlacementOptions {
  side?: RequestedSide
  align?: Align
  sideOffset?: number
  alignOffset?: number
  collisionPadding?: number
  arrow?: HTMLElement | null | (() => HTMLElement | null)
  arrowPadding?: number
}

/**
 * All values are filled in, so the geometry needs no defaults of its own. The arrow is an element
 * to look up, not a value, and goes through arrowOf instead.
 */
export type Settings = Required<Omit<PlacementOptions, 'arrow'>>

const DEFAULTS: Settings = {
  side: 'bottom',
  align: 'start',
  sideOffset: 4,
  alignOffset: 0,
  collisionPadding: 8,
  arrowPadding: 6,
}

export function settingsOf(options: PlacementOptions): Settings {
  // Only null and undefined fall back to the default, so an offset of 0 stays 0. Numbers given as
  // text are converted: '8' becomes 8.
  const number = (name: 'sideOffset' | 'alignOffset' | 'collisionPadding' | 'arrowPadding') =>
    Number(options[name] ?? DEFAULTS[name])
  return {
    side: options.side ?? DEFAULTS.side,
    align: options.align ?? DEFAULTS.align,
    sideOffset: number('sideOffset'),
    alignOffset: number('alignOffset'),
    collisionPadding: number('collisionPadding'),
    arrowPadding: number('arrowPadding'),
  }
}

export const arrowOf = ({ arrow }: PlacementOptions) => (typeof arrow === 'function' ? arrow() : arrow) ?? null

/**
 * Looks for a property instead of using instanceof, which fails for elements that belong to
 * another window.
 */
export const isElement = (anchor: PopupAnchor): anchor is Element => 'nodeType' in anchor

/** Tells its place, but not when it moves. */
export const isVirtual = (anchor: PopupAnchor) => !isElement(anchor) && 'getBoundingClientRect' in anchor

export function anchorRect(anchor: PopupAnchor): Rect {
  if (!('getBoundingClientRect' in anchor)) {
    // A bare point such as { x: 10, y: 20 } becomes a rect without width or height.
    const { x, y, width = 0, height = 0 } = anchor
    return { x, y, width, height }
  }
  const rect = anchor.getBoundingClientRect()
  // An element with display: contents has no box of its own and measures as zero, so a range
  // around its contents is measured instead. The style is read only when both sizes are zero.
  if (!isElement(anchor) || rect.width || rect.height || getComputedStyle(anchor).display !== 'contents') return rect
  const range = anchor.ownerDocument.createRange()
  range.selectNodeContents(anchor)
  return range.getBoundingClientRect()
}

/** An element that is gone, or takes no room: it has no place to tell. */
export const isPlaceless = (anchor: PopupAnchor, { width, height }: Rect) =>
  isElement(anchor) && (!anchor.isConnected || (!width && !height && !anchor.getClientRects().length))

export function viewportRect(doc: Document): Rect {
  const viewport = doc.defaultView?.visualViewport
  // The visual viewport shrinks and shifts under pinch zoom, so its offsets count. Without it, the
  // root element gives the size.
  if (viewport) {
    return { x: viewport.offsetLeft, y: viewport.offsetTop, width: viewport.width, height: viewport.height }
  }
  const { clientWidth, clientHeight } = doc.documentElement
  return { x: 0, y: 0, width: clientWidth, height: clientHeight }
}

/** The computed size is exact, where there is one; the offset size is rounded. */
function layoutSize(el: HTMLElement, style: CSSStyleDeclaration): LayoutSize {
  const sum = (...names: string[]) =>
    names.reduce((total, name) => total + (Number.parseFloat(style.getPropertyValue(name)) || 0), 0)
  // With content-box, the computed width leaves out padding and border: 200px with 10px padding
  // and a 1px border on each side makes 222. With border-box it is already the whole.
  const around = style.boxSizing === 'border-box' ? 0 : 1
  // A computed 'auto' parses to NaN, which selects the offset size below and marks that axis as
  // not exact.
  const width = Number.parseFloat(style.width)
  const height = Number.parseFloat(style.height)
  return {
    width: Number.isNaN(width)
      ? el.offsetWidth
      : width + around * sum('padding-left', 'padding-right', 'border-left-width', 'border-right-width'),
    height: Number.isNaN(height)
      ? el.offsetHeight
      : height + around * sum('padding-top', 'padding-bottom', 'border-top-width', 'border-bottom-width'),
    exactWidth: !Number.isNaN(width),
    exactHeight: !Number.isNaN(height),
  }
}

const px = (text: string) => Number.parseFloat(text) || 0

/** Reads everything that the place depends on and that costs more than a glance. */
export function layOut(el: HTMLElement, anchor: Rect, viewport: Rect, settings: Settings, arrow: HTMLElement | null) {
  const style = getComputedStyle(el)
  const rtl = style.direction === 'rtl'
  const layout = layoutSize(el, style)
  const { scale, ...untransformed } = measurePopupTransform(el.getBoundingClientRect(), layout, style)
  const size = { width: layout.width * scale.x, height: layout.height * scale.y }
  // Offsets are given in the popup's own pixels, but placement works in screen pixels. For the
  // side 'bottom' at a vertical scale of 0.5, a sideOffset of 4 is passed on as 2. The collision
  // padding is not scaled.
  const [main, cross] = isVertical(physicalSide(settings.side, rtl)) ? [scale.y, scale.x] : [scale.x, scale.y]
  const { x, y, side, align, available } = computePlacement(anchor, size, viewport, {
    ...settings,
    sideOffset: settings.sideOffset * main,
    alignOffset: settings.alignOffset * cross,
    rtl,
  })
  const grows = growthPoint({ anchor, popup: { x, y, ...size }, side, align, rtl })

  const vertical = isVertical(side)
  const along = vertical ? scale.x : scale.y
  // Everything here is in screen pixels along the edge that the arrow moves on. The centre is
  // counted from inside the border: an anchor at x 100, 40 wide, with the popup at x 90 and a 1px
  // border at scale 1, gives 100 + 20 - 90 - 1 = 29.
  const edge: EdgeRequest = {
    centre: vertical
      ? anchor.x + anchor.width / 2 - x - el.clientLeft * along
      : anchor.y + anchor.height / 2 - y - el.clientTop * along,
    edgeLength: (vertical ? el.clientWidth : el.clientHeight) * along,
    popupLength: vertical ? size.width : size.height,
    arrowLength: arrow ? (vertical ? arrow.offsetWidth : arrow.offsetHeight) * along : 0,
    padding: settings.arrowPadding * along,
  }
  const pointer = placeArrow(edge)
  const arrowAt = `${Math.round(pointer.offset / along)}px`
  // Left and top are corrected by the distance still to go, so the containing block needn't be
  // known: at scale 1, with left at 50px, an untransformed x of 60 and a wanted x of 80, left
  // becomes 70px. Dividing by the scale turns screen pixels back into the popup's own.
  return {
    styles: {
      left: `${(x - untransformed.x) / scale.x + px(style.left)}px`,
      top: `${(y - untransformed.y) / scale.y + px(style.top)}px`,
      '--available-height': `${available.height / scale.y}px`,
      '--available-width': `${available.width / scale.x}px`,
      '--anchor-width': `${anchor.width / scale.x}px`,
      '--anchor-height': `${anchor.height / scale.y}px`,
      '--transform-origin': `${Math.round(grows.x / scale.x)}px ${Math.round(grows.y / scale.y)}px`,
      '--arrow-offset': `${Math.round(arrowPoint(edge) / along)}px`,
    },
    attributes: { 'data-side': side, 'data-align': align },
    arrowStyles: { position: 'absolute', left: vertical ? arrowAt : '', top: vertical ? '' : arrowAt },
    arrowAttributes: { 'data-arrow-clamped': pointer.clamped ? '' : null },
  }
}
