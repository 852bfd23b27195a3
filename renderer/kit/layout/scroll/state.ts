import { type ScrollAxis, type ScrollbarType, scrollMainAxis } from './geometry.ts'

export interface ScrollAreaOptions {
  /** When the bars show: always; while there is more than fits; also only under the pointer; only while it scrolls. */
  type?: ScrollbarType
  /** In ms. */
  scrollHideDelay?: number
  /** Growing content keeps its end in view, until the person scrolls up. */
  stickToEnd?: boolean
  controller?: object | null
}

export interface ScrollAreaState {
  type: ScrollbarType
  scrollHideDelay: number
  stickToEnd: boolean
  /** How many bars there are. */
  scrollbarsX: number
  scrollbarsY: number
  /** Measured once: until then nobody knows whether there are bars. */
  counted: boolean
  overflowX: boolean
  overflowY: boolean
  atXStart: boolean
  atXEnd: boolean
  atYStart: boolean
  atYEnd: boolean
  scrollingX: boolean
  scrollingY: boolean
  hovering: boolean
  visibleX: boolean
  visibleY: boolean
  dragging: ScrollAxis | null
  sticking: boolean
}

export const SCROLL_LIVE_KEYS = [
  'atXStart',
  'atXEnd',
  'atYStart',
  'atYEnd',
  'scrollingX',
  'scrollingY',
  'hovering',
  'visibleX',
  'visibleY',
  'dragging',
  'sticking',
] as const satisfies readonly (keyof ScrollAreaState)[]

export const scrollAreaOptions = ({
  type = 'hover',
  scrollHideDelay = 600,
  stickToEnd = false,
}: ScrollAreaOptions) => ({
  type,
  scrollHideDelay,
  stickToEnd,
})

export function initialScrollState(options: ScrollAreaOptions): ScrollAreaState {
  const settings = scrollAreaOptions(options)
  return {
    ...settings,
    scrollbarsX: 0,
    scrollbarsY: 0,
    counted: false,
    overflowX: false,
    overflowY: false,
    atXStart: true,
    atXEnd: true,
    atYStart: true,
    atYEnd: true,
    scrollingX: false,
    scrollingY: false,
    hovering: false,
    visibleX: false,
    visibleY: false,
    dragging: null,
    sticking: settings.stickToEnd,
  }
}

export const isSticking = ({ stickToEnd, sticking }: ScrollAreaState) => stickToEnd && sticking

export const isAtMainEdge = (state: ScrollAreaState, edge: 'start' | 'end') =>
  scrollMainAxis(state) === 'x'
    ? edge === 'start'
      ? state.atXStart
      : state.atXEnd
    : edge === 'start'
      ? state.atYStart
      : state.atYEnd
