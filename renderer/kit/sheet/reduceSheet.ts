/**
 * What a hand does to a sheet: `reduceSheet(state, event, config)` is pure, and answers the next state and what is to be
 * done for it. Places are those of the window: a growing y closes the sheet.
 *
 *     idle ─ down ─ pending ─┬─ dragging ─ up ─ settling ─ idle
 *                            └─ scrolling: the list inside has the finger, until it is at its start
 */
import { bandFactor, type Bounds, chooseSnapIndex, drawnExtent, nearestIndex, PHYSICS, rawExtent } from './physics.ts'
import { springMotion } from './spring.ts'

/** Its own, or that of another snap point; -1 is closed. */
type SnapIndex = number

/**
 * Each phase carries these two, so that a press, a drag or a list that scrolls can fall back to
 * rest without looking anything up.
 */
interface Resting {
  extent: number
  index: SnapIndex
}

export type SheetState =
  | (Resting & { phase: 'idle' })
  | (Resting & { phase: 'pending'; x: number; y: number; slop: number })
  /** From `anchorY` on, the sheet follows the finger from where it was, `anchor`. */
  | (Resting & { phase: 'dragging'; anchorY: number; anchor: number; lastY: number; scrolls: boolean })
  | (Resting & { phase: 'scrolling'; lastY: number })
  | (Resting & Settling & { phase: 'settling'; target: SnapIndex; startTime: number })

/**
 * Together with a start time this is enough to work out the place and speed at a later moment,
 * which `motionAt` does when a sheet is caught or sent elsewhere on its way.
 */
export interface Settling {
  from: number
  to: number
  /** Px a ms, positive while it opens. */
  velocity: number
  damping: number
}

/** Of the list under the finger. */
export interface ScrollState {
  atStart: boolean
  atEnd: boolean
}

export type SnapReason = 'swipe' | 'imperative' | 'content-resize'

/**
 * A `time` becomes the `startTime` of a settling and is later subtracted from that of another
 * event, so all of them must come from one clock, in ms.
 */
export type SheetEvent =
  | { type: 'down'; time: number; x: number; y: number; pointer: 'touch' | 'mouse' | 'pen' }
  | { type: 'move'; x: number; y: number; scroll?: ScrollState | undefined }
  /** The velocity is the finger's: positive on its way down. */
  | { type: 'up'; time: number; velocity: number }
  | { type: 'settled' }
  | { type: 'snap-to'; time: number; id: string; reason: SnapReason }
  | { type: 'nudge'; time: number }
  | { type: 'close'; time: number }

export type SheetEffect =
  | { type: 'move'; extent: number }
  | ({ type: 'settle' } & Settling)
  | { type: 'scroll'; delta: number }
  | { type: 'fling-scroll'; velocity: number }
  | { type: 'snap'; id: string; reason: SnapReason }
  | { type: 'dismiss' }
  | { type: 'attempt-dismiss' }

export interface SheetConfig {
  /** From the smallest to the largest. */
  snapPoints: readonly { id: string; extent: number }[]
  /**
   * When false, a release goes back to a snap point at the least; a `close` event still closes the
   * sheet.
   */
  dismissible: boolean
}

/**
 * The next state comes first, then the effects in the order in which they are to be carried out.
 */
type Transition = readonly [SheetState, ...SheetEffect[]]
type Of<Phase extends SheetState['phase']> = Extract<SheetState, { phase: Phase }>
type Event<Type extends SheetEvent['type']> = Extract<SheetEvent, { type: Type }>

const NUDGE_SPEED = -1

const boundsOf = ({ snapPoints, dismissible }: SheetConfig): Bounds => ({
  smallest: snapPoints[0]?.extent ?? 0,
  largest: snapPoints.at(-1)?.extent ?? 0,
  dismissible,
})

/**
 * Half a pixel is forgiven: with a largest extent of 600, a sheet at 599.6 counts as fully open,
 * so its list may scroll.
 */
export const isLargest = (extent: number, { snapPoints }: SheetConfig) =>
  extent >= (snapPoints.at(-1)?.extent ?? 0) - 0.5

/** Pulled up, a sheet grows before its list scrolls; pulled down, the list first goes back to its start. */
export const belongsToSheet = (opens: boolean, atStart: boolean, largest: boolean) => (opens ? !largest : atStart)

/**
 * An event that doesn't fit the phase gives back the same state object and no effects, so late or
 * stray events do no harm to the phase.
 */
export function reduceSheet(state: SheetState, event: SheetEvent, config: SheetConfig): Transition {
  switch (event.type) {
    case 'down':
      return press(state, event, config)
    case 'move':
      if (state.phase === 'pending') return decide(state, event, config)
      if (state.phase === 'dragging') return drag(state, event, config)
      return state.phase === 'scrolling' ? [follow(state, event)] : [state]
    case 'up':
      if (state.phase === 'dragging') return release(state, event, config)
      // The finger went before the sheet took it, so extent and index stay as they were and
      // nothing has to be played.
      return state.phase === 'pending' || state.phase === 'scrolling' ? [idle(state)] : [state]
    case 'settled':
      // Only here does `index` take over the target. A sheet caught meanwhile is in another phase,
      // and ignores the end of the old way.
      return state.phase === 'settling' ? [idle({ extent: state.to, index: state.target })] : [state]
    case 'snap-to': {
      const target = config.snapPoints.findIndex(({ id }) => id === event.id)
      // The finger has precedence over a drag that is under way. An unknown id gives -1, which
      // must not get through, as it would mean closed.
      if (target < 0 || state.phase === 'dragging') return [state]
      return settle(state, target, motionAt(state, event.time), event.time, event.reason, config)
    }
    case 'nudge': {
      if (state.phase !== 'idle' || state.index < 0) return [state]
      // It starts and ends at the same extent; the speed alone makes it dip towards closed and
      // come back.
      const motion = { extent: state.extent, velocity: NUDGE_SPEED }
      return settle(state, state.index, motion, event.time, 'imperative', config)
    }
    case 'close':
      return settle(state, -1, motionAt(state, event.time), event.time, 'imperative', config)
  }
}

const idle = ({ extent, index }: Resting): Of<'idle'> => ({ phase: 'idle', extent, index })

// Pressing and pulling ---------------------------------------------------------------------------------------------------

function press(state: SheetState, { time, x, y, pointer }: Event<'down'>, config: SheetConfig): Transition {
  // A closed sheet, with index -1, can't be pressed.
  if (state.phase === 'idle' && state.index >= 0) {
    const slop = pointer === 'mouse' ? PHYSICS.mouseSlop : PHYSICS.touchSlop
    return [{ ...idle(state), phase: 'pending', x, y, slop }]
  }
  if (state.phase !== 'settling') return [state]
  // Caught on its way.
  const { extent } = motionAt(state, time)
  // `drag` puts the anchor through `drawnExtent` again, so the extent on the screen is first
  // turned back into a raw one; otherwise the sheet would jump at the first move.
  const anchor = rawExtent(extent, boundsOf(config))
  const held = { phase: 'dragging', extent, index: state.index, anchorY: y, anchor, lastY: y, scrolls: false } as const
  return [held, { type: 'move', extent }]
}

function decide(state: Of<'pending'>, { x, y, scroll }: Event<'move'>, config: SheetConfig): Transition {
  const [across, along] = [Math.abs(x - state.x), Math.abs(y - state.y)]
  if (Math.max(across, along) < state.slop) return [state]
  // More sideways than upright, the gesture is given up until the next press. A tie goes to the
  // sheet.
  if (across > along) return [idle(state)]
  const { extent, index } = state
  const opens = y < state.y
  if (scroll && !belongsToSheet(opens, scroll.atStart, isLargest(extent, config))) {
    return [{ phase: 'scrolling', extent, index, lastY: y }]
  }
  // The slop isn't made up for, so that the sheet doesn't jump.
  const anchorY = state.y + (opens ? -state.slop : state.slop)
  // Pressed at y 500 with a slop of 8 and now at 488, the anchor is 492: a sheet at 300 moves to
  // 304, not 312, before any banding.
  const moved = drawnExtent(extent + anchorY - y, boundsOf(config))
  const held = { phase: 'dragging', extent: moved, index, anchorY, anchor: extent, lastY: y, scrolls: false } as const
  return [held, { type: 'move', extent: moved }]
}

function drag(before: Of<'dragging'>, { y, scroll }: Event<'move'>, config: SheetConfig): Transition {
  const delta = before.lastY - y
  // While the list scrolled, the sheet stood still. Anchoring anew at the last place keeps that
  // distance out of the sheet's: at 600, a finger going from 200 to 210 gives 590.
  const state = before.scrolls ? { ...before, anchorY: before.lastY, anchor: before.extent } : before
  const raw = state.anchor + state.anchorY - y
  const { largest } = boundsOf(config)
  if (scroll) {
    const canScroll = delta > 0 ? !scroll.atEnd : !scroll.atStart
    if (state.scrolls && canScroll)
      return [
        { ...state, lastY: y },
        { type: 'scroll', delta },
      ]
    // The sheet reaches its largest height within this move, and what is left goes to the list: a
    // raw 615 with a largest of 600 moves the sheet to 600 and scrolls by 15. One already pulled
    // beyond its largest keeps the finger.
    if (delta > 0 && raw > largest && state.extent <= largest && !scroll.atEnd) {
      const over = { ...state, extent: largest, anchorY: y, anchor: largest, lastY: y, scrolls: true }
      const scrolled = { type: 'scroll', delta: raw - largest } as const
      return state.extent === largest ? [over, scrolled] : [over, { type: 'move', extent: largest }, scrolled]
    }
  }
  const extent = drawnExtent(raw, boundsOf(config))
  return [
    { ...state, extent, lastY: y, scrolls: false },
    { type: 'move', extent },
  ]
}

function follow(state: Of<'scrolling'>, { y, scroll }: Event<'move'>): SheetState {
  const { extent, index, lastY } = state
  // Only a pull down with the list at its start hands the finger over. The anchor is the present
  // place, so the sheet sets off from its extent at the next move.
  if (y <= lastY || !scroll?.atStart) return { ...state, lastY: y }
  return { phase: 'dragging', extent, index, anchorY: y, anchor: extent, lastY: y, scrolls: false }
}

// Letting go -------------------------------------------------------------------------------------------------------------

function release(state: Of<'dragging'>, { time, velocity }: Event<'up'>, config: SheetConfig): Transition {
  const { snapPoints, dismissible } = config
  // The list had the finger, and the sheet stands at its largest height already: nothing settles,
  // and the list gets the speed, turned round because a finger going up scrolls forward.
  if (state.scrolls) {
    const index = snapPoints.length - 1
    const fling = { type: 'fling-scroll', velocity: -velocity } as const
    const rest = idle({ extent: state.extent, index })
    return state.index === index
      ? [rest, fling]
      : [rest, fling, { type: 'snap', id: snapPoints[index]!.id, reason: 'swipe' }]
  }
  const bounds = boundsOf(config)
  // The finger's speed is positive downwards, the sheet's while it opens, hence the sign. The
  // factor fits it to the part of the movement the sheet takes on.
  const motion = { extent: state.extent, velocity: -velocity * bandFactor(state.extent, bounds) }
  const candidates = [0, ...snapPoints.map(({ extent }) => extent)]
  // Closed stands first among the candidates, so taking one off gives the snap index: 0 becomes
  // -1, closed, and 2 becomes snap point 1.
  const chosen = chooseSnapIndex(candidates, motion.extent, motion.velocity) - 1
  if (dismissible) {
    const settled = settle(state, chosen, motion, time, 'swipe', config)
    return chosen < 0 ? [...settled, { type: 'dismiss' }] : settled
  }
  // Whether it would have closed is told by the finger, which the sheet has followed only in part.
  const wished = state.anchor + state.anchorY - state.lastY
  if (chooseSnapIndex(candidates, wished, -velocity) > 0) {
    // The finger meant the sheet to stay, but the drawn extent and damped speed may still have
    // chosen closed; that is raised to the smallest snap point.
    return settle(state, Math.max(0, chosen), motion, time, 'swipe', config)
  }
  return [...settle(state, 0, motion, time, 'swipe', config), { type: 'attempt-dismiss' }]
}

interface Motion {
  extent: number
  velocity: number
}

function settle(
  { index }: SheetState,
  target: SnapIndex,
  { extent, velocity }: Motion,
  startTime: number,
  reason: SnapReason,
  { snapPoints }: SheetConfig,
): Transition {
  // Closed, -1, finds no snap point and so gives an extent of 0.
  const to = snapPoints[target]?.extent ?? 0
  const damping = Math.abs(velocity) >= PHYSICS.flingSpeed ? PHYSICS.flingDamping : PHYSICS.damping
  const way: Settling = { from: extent, to, velocity, damping }
  // `extent` stays at the start of the way and `index` at the old snap point until `settled`
  // arrives; the place in between comes from `motionAt`.
  const next: SheetState = { ...way, phase: 'settling', extent, index, target, startTime }
  // Closing, or returning to the snap point it came from, is no new snap to report.
  if (target < 0 || target === index) return [next, { type: 'settle', ...way }]
  return [next, { type: 'settle', ...way }, { type: 'snap', id: snapPoints[target]!.id, reason }]
}

function motionAt(state: SheetState, time: number): Motion {
  if (state.phase !== 'settling') return { extent: state.extent, velocity: 0 }
  const { from, to, velocity, damping, startTime } = state
  // The spring measures the distance from the target: on the way from 200 to 600 it starts at -400
  // and runs out at 0, so `to` is added again.
  const spring = springMotion(PHYSICS.response, damping, from - to, velocity)
  // A time before the start counts as the start itself.
  const since = Math.max(0, time - startTime)
  return { extent: to + spring.position(since), velocity: spring.velocity(since) }
}

/** Where a sheet belongs whose own snap point has gone. */
export const nearestSnapPoint = ({ snapPoints }: SheetConfig, extent: number) =>
  nearestIndex(
    snapPoints.map((each) => each.extent),
    extent,
  )
