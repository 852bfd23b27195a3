/** A scrolling region with bars of its own, which tells its style sheet where it stands. */
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { liveAttrs } from '#renderer/kit/core/parts/liveAttributes.ts'
import { onPartProps } from '#renderer/kit/core/parts/registry.ts'
import type { Attributes, Cleanup, PartRecord, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { SCROLL_AXIS_KEYS, type ScrollAxis } from './geometry.ts'
import { createScrollAreaController, NESTED_SCROLL_PROPERTIES, type ScrollToOptions } from './scrollController.ts'
import {
  initialScrollState,
  isAtMainEdge,
  isSticking,
  SCROLL_LIVE_KEYS,
  type ScrollAreaOptions,
  type ScrollAreaState,
  scrollAreaOptions,
} from './state.ts'

type ScrollbarOrientation = 'horizontal' | 'vertical'

interface BarProps {
  orientation?: string
}

/**
 * An empty string gives a bare attribute that is on, null stands for one that is off.
 */
const flag = (on: boolean) => (on ? '' : null)
/**
 * Anything but "horizontal", also a missing value, counts as vertical. orientationOf goes through
 * this too, so axis and orientation cannot disagree.
 */
const axisOf = ({ orientation }: BarProps): ScrollAxis => (orientation === 'horizontal' ? 'x' : 'y')
const orientationOf = (props: BarProps): ScrollbarOrientation => (axisOf(props) === 'x' ? 'horizontal' : 'vertical')

const overflowAttrs = ({ overflowX, overflowY }: ScrollAreaState): Attributes => ({
  'data-overflow-x': flag(overflowX),
  'data-overflow-y': flag(overflowY),
})

/**
 * Folds both axes into one answer: movement along either counts as scrolling. Start and end are
 * those of the main axis, while areaLive adds the edges of x and y apart.
 */
const areaState = (state: ScrollAreaState) => ({
  overflowX: state.overflowX,
  overflowY: state.overflowY,
  atStart: isAtMainEdge(state, 'start'),
  atEnd: isAtMainEdge(state, 'end'),
  scrolling: state.scrollingX || state.scrollingY,
  hovering: state.hovering,
  sticking: isSticking(state),
})

const areaLive = liveAttrs((state: ScrollAreaState) => {
  const { atStart, atEnd, scrolling, hovering, sticking } = areaState(state)
  return {
    'data-at-start': flag(atStart),
    'data-at-end': flag(atEnd),
    'data-at-x-start': flag(state.atXStart),
    'data-at-x-end': flag(state.atXEnd),
    'data-at-y-start': flag(state.atYStart),
    'data-at-y-end': flag(state.atYEnd),
    'data-scrolling': flag(scrolling),
    'data-hovering': flag(hovering),
    'data-sticking': flag(sticking),
  }
})

/**
 * Visible, scrolling and dragging belong to the bar's own axis: a drag along y marks the vertical
 * bar and not the horizontal one. Hovering is that of the whole area.
 */
const barState = (state: ScrollAreaState, props: BarProps) => {
  const axis = axisOf(props)
  return {
    orientation: orientationOf(props),
    visible: state[SCROLL_AXIS_KEYS[axis].visible],
    scrolling: state[SCROLL_AXIS_KEYS[axis].scrolling],
    hovering: state.hovering,
    dragging: state.dragging === axis,
  }
}

/**
 * Each bar ends where the corner begins, or runs the full length while the corner has no size. The
 * inline insets move the vertical bar to the other side in right-to-left text.
 */
const barPlace = {
  vertical: 'top: 0; bottom: var(--scroll-area-corner-height,0px); inset-inline-end: 0',
  horizontal: 'bottom: 0; inset-inline-start: 0; inset-inline-end: var(--scroll-area-corner-width,0px)',
}

/**
 * Both directions read the same offset variable, so it has to be set for each thumb or its bar; on
 * a shared ancestor it would move both thumbs.
 */
const thumbPlace = {
  vertical: 'height: var(--scroll-area-thumb-height); transform: translate3d(0,var(--scroll-area-thumb-offset,0px),0)',
  horizontal: 'width: var(--scroll-area-thumb-width); transform: translate3d(var(--scroll-area-thumb-offset,0px),0,0)',
}

/**
 * Begins with a semicolon because it is appended to declarations that do not end in one.
 */
const unless = (shown: boolean) => (shown ? '' : '; display: none')

/** A scroller within another must not take over where that one stands. */
const ownProperties = NESTED_SCROLL_PROPERTIES.map((name) => `${name}: initial`).join('; ')

const hasBars = ({ scrollbarsX, scrollbarsY }: ScrollAreaState) => scrollbarsX + scrollbarsY > 0

/**
 * Hidden at the end, and also while the area sticks to it, even if the state does not count as
 * being at the edge just then.
 */
const showsScrollToEnd = (state: ScrollAreaState) => !isAtMainEdge(state, 'end') && !isSticking(state)

/** Binds to the axis that the part is for, and anew when that changes. */
export function bindPerAxis(part: PartRecord, bind: (axis: ScrollAxis) => Cleanup): Cleanup {
  let axis = axisOf(part.props)
  let unbind = bind(axis)
  const stop = onPartProps(part, () => {
    // Other props of the part may change as well; only another axis is worth binding anew.
    if (axisOf(part.props) === axis) return
    // The old binding goes before the new one is made, so the element is never bound to both axes
    // at once.
    unbind()
    axis = axisOf(part.props)
    unbind = bind(axis)
  })
  return () => {
    // Stops listening first, so that no change of props can bind again after the last unbind.
    stop()
    unbind()
  }
}

function createScrollAreaApi(ctx: PrimitiveContext<ScrollAreaOptions, ScrollAreaState>) {
  const internal = createScrollAreaController(ctx)
  const state = () => ctx.store.get()
  return {
    scrollToEnd: (options?: ScrollToOptions) => internal.scrollToEdge('end', options),
    scrollToStart: (options?: ScrollToOptions) => internal.scrollToEdge('start', options),
    // The controller's own answer comes first, and a false from it stands. Only null or undefined
    // falls back to the state in the store.
    isAtEnd: () => internal.isAt('end') ?? isAtMainEdge(state(), 'end'),
    isAtStart: () => internal.isAt('start') ?? isAtMainEdge(state(), 'start'),
    isSticking: () => isSticking(state()),
    internal,
  }
}

/**
 * The parts meet in one store and one controller: the api keeps the controller as internal, and
 * root, viewport, bars and thumbs each bind their element to it. What the slots say of overflow
 * and layout is in attrs; edges, movement, hovering and dragging are in live.
 */
export const scrollArea = definePrimitive({
  name: 'scroll-area',
  options: { type: 'string', scrollHideDelay: 'number', stickToEnd: 'boolean', controller: 'value' },
  state: initialScrollState,
  sync: scrollAreaOptions,
  live: SCROLL_LIVE_KEYS,
  api: createScrollAreaApi,
  slots: (slot) => ({
    root: slot({
      state: areaState,
      attrs: (state) => ({ ...overflowAttrs(state), style: 'position: relative' }),
      live: areaLive,
      bind: (el, { api }) => api.internal.bindRoot(el),
    }),
    viewport: slot({
      state: areaState,
      // The browser's own bars are hidden until the bars have been counted, and after that only if
      // there are some. An area counted with 0 and 0 therefore keeps the native ones and can still
      // be scrolled by them.
      attrs: (state) => ({
        ...overflowAttrs(state),
        style: `overflow: auto${!state.counted || hasBars(state) ? '; scrollbar-width: none' : ''}`,
      }),
      live: areaLive,
      bind: (el, { api }) => api.internal.bindViewport(el),
    }),
    content: slot({
      state: areaState,
      // Only with a horizontal bar may the content grow to its natural width. The reset properties
      // stand on the content, so a nested area inherits the initial values and not those of this
      // one.
      attrs: (state) => ({
        ...overflowAttrs(state),
        style: `${state.scrollbarsX ? 'min-width: fit-content; ' : ''}${ownProperties}`,
      }),
      live: areaLive,
    }),
    scrollbar: slot({
      props: { id: 'string', orientation: 'string' },
      state: (state, { props }) => barState(state, props),
      attrs(state, { props }) {
        const orientation = orientationOf(props)
        // The type "always" keeps the bar without any overflow. The thumb goes by overflow alone,
        // so such a bar is an empty track.
        const shown = state[SCROLL_AXIS_KEYS[axisOf(props)].overflow] || state.type === 'always'
        return {
          'aria-hidden': 'true',
          'data-orientation': orientation,
          ...overflowAttrs(state),
          style:
            'position: absolute; touch-action: none; user-select: none; -webkit-user-select: none; ' +
            barPlace[orientation] +
            unless(shown),
        }
      },
      live: liveAttrs((state: ScrollAreaState, { props }) => {
        // A bar that is not visible keeps its place in the layout, but lets the pointer through to
        // the content beneath it.
        const { visible, scrolling, hovering, dragging } = barState(state, props)
        return {
          'data-visible': flag(visible),
          'data-scrolling': flag(scrolling),
          'data-hovering': flag(hovering),
          'data-dragging': flag(dragging),
          style: visible ? null : 'pointer-events: none',
        }
      }),
      bind: (el, part) => bindPerAxis(part, (axis) => part.api.internal.bindScrollbar(el, axis)),
    }),
    thumb: slot({
      props: { id: 'string', orientation: { kind: 'string', from: 'scrollbar.orientation' } },
      state: (state, { props }) => ({
        orientation: orientationOf(props),
        dragging: state.dragging === axisOf(props),
      }),
      attrs: (state, { props }) => ({
        'data-orientation': orientationOf(props),
        style: thumbPlace[orientationOf(props)] + unless(state[SCROLL_AXIS_KEYS[axisOf(props)].overflow]),
      }),
      live: liveAttrs((state: ScrollAreaState, { props }) => ({
        'data-dragging': flag(state.dragging === axisOf(props)),
      })),
      // Bound per axis like the bar, so a changed orientation moves thumb and bar to the other
      // axis alike.
      bind: (el, part) => bindPerAxis(part, (axis) => part.api.internal.bindThumb(el, axis)),
    }),
    corner: slot({
      attrs(state) {
        // Needs overflow and a bar on both axes. An area that overflows both ways but has only a
        // vertical bar has no corner to fill.
        const shown = state.overflowX && state.overflowY && state.scrollbarsX > 0 && state.scrollbarsY > 0
        return {
          'aria-hidden': 'true',
          style:
            'position: absolute; bottom: 0; inset-inline-end: 0; width: var(--scroll-area-corner-width); ' +
            `height: var(--scroll-area-corner-height)${unless(shown)}`,
        }
      },
    }),
    'scroll-to-end': slot({
      focus: 'native',
      state: (state) => ({ visible: showsScrollToEnd(state) }),
      attrs: () => ({ type: 'button' }),
      live: liveAttrs((state: ScrollAreaState) => {
        // The button stays in the page when it is not wanted; inert then keeps it from focus and
        // clicks.
        const visible = showsScrollToEnd(state)
        return { 'data-visible': flag(visible), inert: flag(!visible) }
      }),
      press({ api, el }, event) {
        event.preventDefault()
        // It is about to go.
        if (el === el.ownerDocument.activeElement) api.internal.focusViewport()
        // Comes after the focus has been handed to the viewport: reaching the end makes this
        // button inert, and a focus still on it would be lost.
        api.scrollToEnd()
      },
    }),
  }),
})
