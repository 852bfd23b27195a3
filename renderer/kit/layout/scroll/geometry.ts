/** Where the thumb of a scroll bar stands, and what pressing, pulling and turning mean. All lengths in CSS px. */
import { setStyleTemporarily } from '#renderer/kit/core/page/styleSheets.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

export type ScrollAxis = 'x' | 'y'
export const SCROLL_AXES = ['x', 'y'] as const

export interface AxisMetrics {
  /** From where reading begins: it grows to the left in text that runs from right to left. */
  position: number
  /** What is seen. */
  client: number
  /** All that there is. */
  scroll: number
}

export interface ThumbGeometry {
  size: number
  offset: number
}

export type ScrollbarType = 'always' | 'auto' | 'hover' | 'scroll'

/** Names of one axis: in the state, and of the custom properties. */
export const SCROLL_AXIS_KEYS = {
  x: {
    overflow: 'overflowX',
    atStart: 'atXStart',
    atEnd: 'atXEnd',
    scrolling: 'scrollingX',
    visible: 'visibleX',
    scrollbars: 'scrollbarsX',
    thumbSize: '--scroll-area-thumb-width',
    before: '--scroll-area-overflow-x-start',
    after: '--scroll-area-overflow-x-end',
    progress: '--scroll-area-progress-x',
  },
  y: {
    overflow: 'overflowY',
    atStart: 'atYStart',
    atEnd: 'atYEnd',
    scrolling: 'scrollingY',
    visible: 'visibleY',
    scrollbars: 'scrollbarsY',
    thumbSize: '--scroll-area-thumb-height',
    before: '--scroll-area-overflow-y-start',
    after: '--scroll-area-overflow-y-end',
    progress: '--scroll-area-progress-y',
  },
} as const

const MIN_THUMB = 16
const PAGE_STEP_FRACTION = 0.875
const WHEEL_LINE_PX = 16

const clamp = (value: number, max: number) => Math.min(Math.max(value, 0), max)

/** The axis that "start" and "end" mean when nobody says which. */
export const scrollMainAxis = ({ overflowX, overflowY }: { overflowX: boolean; overflowY: boolean }): ScrollAxis =>
  overflowX && !overflowY ? 'x' : 'y'

export const maxScrollOffset = ({ client, scroll }: AxisMetrics) => Math.max(0, scroll - client)

/** Less than a pixel too much is a matter of rounding. */
export const axisOverflows = (metrics: AxisMetrics) => maxScrollOffset(metrics) >= 1

export const clampedPosition = (metrics: AxisMetrics) => clamp(metrics.position, maxScrollOffset(metrics))

export function scrollEdges(metrics: AxisMetrics) {
  const max = maxScrollOffset(metrics)
  if (max < 1) return { before: 0, after: 0, atStart: true, atEnd: true, progress: 0 }
  const before = clampedPosition(metrics)
  const after = max - before
  return { before, after, atStart: before < 1, atEnd: after < 1, progress: before / max }
}

export function thumbGeometry(metrics: AxisMetrics, track: number): ThumbGeometry {
  const { client, scroll } = metrics
  if (track <= 0 || scroll <= 0) return { size: 0, offset: 0 }
  const size = Math.min(track, Math.max(MIN_THUMB, (track * client) / scroll))
  const max = maxScrollOffset(metrics)
  return { size, offset: max > 0 ? ((track - size) * clampedPosition(metrics)) / max : 0 }
}

/** Where the content stands after the thumb was pulled along the track. */
export function thumbDragPosition(start: number, distance: number, metrics: AxisMetrics, track: number): number {
  const free = track - thumbGeometry(metrics, track).size
  const max = maxScrollOffset(metrics)
  return free <= 0 ? start : clamp(start + (distance / free) * max, max)
}

/** Brings the middle of the thumb to the point. */
export function trackJumpPosition(point: number, metrics: AxisMetrics, track: number): number {
  const { size } = thumbGeometry(metrics, track)
  const free = track - size
  return free <= 0 ? 0 : clamp((point - size / 2) / free, 1) * maxScrollOffset(metrics)
}

/** On which side of the thumb the point lies; 0 on it. */
export const trackPressSide = (point: number, { size, offset }: ThumbGeometry): -1 | 0 | 1 =>
  point < offset ? -1 : point > offset + size ? 1 : 0

/** A page keeps a little of what was seen. */
export const trackPageStep = (client: number) => Math.max(1, Math.round(client * PAGE_STEP_FRACTION))

/** Wheels count in pixels, lines or pages. */
export const wheelDeltaPixels = (delta: number, mode: number, client: number) =>
  mode === WheelEvent.DOM_DELTA_LINE
    ? delta * WHEEL_LINE_PX
    : mode === WheelEvent.DOM_DELTA_PAGE
      ? delta * client
      : delta

interface ScrollbarNeeds {
  overflow: boolean
  hovering: boolean
  scrolling: boolean
  dragging: boolean
}

export function scrollbarVisible(
  type: ScrollbarType,
  { overflow, hovering, scrolling, dragging }: ScrollbarNeeds,
): boolean {
  if (type === 'always') return true
  return overflow && (type === 'auto' || scrolling || dragging || (type === 'hover' && hovering))
}

// Staying at the end -----------------------------------------------------------------------------------------------------

/** Going up leaves the end; only coming down to it holds it again. */
export function nextStickToEnd(sticking: boolean, { delta, after }: { delta: number; after: number }): boolean {
  const atEnd = after < 1
  return sticking ? atEnd || delta >= 0 : atEnd && delta > 0
}

const EDITABLE = 'input, textarea, select'

export const isEditableTarget = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches(EDITABLE))

/** The keys that scroll up. In a text field they belong to the caret. */
export const releasesStickToEnd = (key: string, shift: boolean, inTextField: boolean) =>
  !inTextField && (['ArrowUp', 'PageUp', 'Home'].includes(key) || (key === ' ' && shift))

/** Whether a scroller within this one still has room above, and so takes the gesture for itself. */
export function innerScrollerTakesGesture(target: EventTarget | null, viewport: Element): boolean {
  for (let at = target instanceof Element ? target : null; at && at !== viewport; at = at.parentElement) {
    if (at.scrollTop <= 0 || at.scrollHeight <= at.clientHeight) continue
    if (/^(auto|scroll)$/.test(getComputedStyle(at).overflowY)) return true
  }
  return false
}

// Elements ---------------------------------------------------------------------------------------------------------------

/** Snapping would pull against the hand that holds the thumb. */
export const suspendScrollSnap = (viewport: HTMLElement): Cleanup =>
  setStyleTemporarily(viewport, 'scroll-snap-type', 'none')

/** How large the element is drawn, for each of its own pixels. */
export function renderedScale(el: HTMLElement, axis: ScrollAxis): number {
  const { width, height } = el.getBoundingClientRect()
  const [drawn, own] = axis === 'x' ? [width, el.offsetWidth] : [height, el.offsetHeight]
  return drawn && own ? drawn / own : 1
}

/** How far along the inside of the track the pointer is. */
export function trackPointerOffset(
  { clientX, clientY }: { clientX: number; clientY: number },
  track: HTMLElement,
  axis: ScrollAxis,
  rtl: boolean,
): number {
  const box = track.getBoundingClientRect()
  const style = getComputedStyle(track)
  const side = axis === 'y' ? 'Top' : rtl ? 'Right' : 'Left'
  const distance = axis === 'y' ? clientY - box.top : rtl ? box.right - clientX : clientX - box.left
  const edge = Number.parseFloat(style[`border${side}Width`]) + Number.parseFloat(style[`padding${side}`])
  return distance / renderedScale(track, axis) - (edge || 0)
}
