/**
 * Whether the transcript keeps its newest line in view. It does until the person moves away from it, and again once they
 * are back. The scroller moves by itself too, as content grows and shrinks, so a movement counts as theirs only shortly
 * after a gesture, or when it leads clearly upwards.
 */

/** Times are milliseconds of the page's monotonic clock. */
export interface FollowState {
  following: boolean
  /** How far above the bottom the person has gone, in px. Content that gets shorter may end at their place: that's no way back. */
  above: number
  /** From the bottom. Infinite for who has just set out: they are told of the way down before they have moved. */
  lastDistance: number
  lastScrollTop: number
  lastScrollHeight: number
  lastClientHeight: number
  /** Until then a movement is taken for the person's. */
  userUntil: number
  /** Until then they are on their way up, however near the bottom they still are. */
  upwardUntil: number
  /** Until then the transcript glides to the bottom. */
  smoothUntil: number
}

export interface ScrollBox {
  scrollTop: number
  scrollHeight: number
  clientHeight: number
}

const gestureMs = 500
const upwardMs = 320
export const SMOOTH_MS = 280

/** Distances from the bottom, in px. */
const atBottom = 2
const clearlyAbove = 16
const nearBottom = 24
export const WORTH_GLIDING = 48

export const FOLLOWING: FollowState = {
  following: true,
  above: 0,
  lastDistance: 0,
  lastScrollTop: 0,
  lastScrollHeight: 0,
  lastClientHeight: 0,
  userUntil: 0,
  upwardUntil: 0,
  smoothUntil: 0,
}

export const distanceFromBottom = ({ scrollHeight, clientHeight, scrollTop }: ScrollBox) =>
  Math.max(0, scrollHeight - clientHeight - scrollTop)

export const hasNothingToScroll = ({ scrollHeight, clientHeight }: ScrollBox) => scrollHeight - clientHeight <= atBottom

export const userGesture = (state: FollowState, now: number): FollowState => ({ ...state, userUntil: now + gestureMs })

/** Something is below them that they could go to. */
export const mayGoDown = ({ following, lastDistance }: FollowState) => !following && lastDistance > atBottom

/** They go to the bottom, or bring it to where they are. */
export const userBack = (state: FollowState): FollowState => ({ ...state, above: 0 })

export const userAway = (state: FollowState, now: number): FollowState => ({
  ...userGesture(state, now),
  following: false,
  lastDistance: Number.POSITIVE_INFINITY,
  upwardUntil: now + upwardMs,
  smoothUntil: 0,
})

export const followRequest = (state: FollowState, now: number, smooth: boolean): FollowState => ({
  ...state,
  following: true,
  above: 0,
  upwardUntil: 0,
  smoothUntil: smooth ? now + SMOOTH_MS : 0,
})

/** After the scroller has moved, or what is in it has another size, or it has itself. */
export function nextFollowState(state: FollowState, box: ScrollBox, now: number): FollowState {
  const moved = box.scrollTop - state.lastScrollTop
  const distance = distanceFromBottom(box)
  const isAtBottom = distance <= atBottom
  const isByUser = now <= state.userUntil
  // What grows above them moves the scroller too, but brings them no nearer.
  const comesDown = moved > 0.5 && distance < state.lastDistance
  const shown = Math.max(0, box.clientHeight - state.lastClientHeight)
  const next = {
    ...state,
    above: comesDown || !isAtBottom ? distance : state.above - shown,
    lastDistance: distance,
    lastScrollTop: box.scrollTop,
    lastScrollHeight: box.scrollHeight,
    lastClientHeight: box.clientHeight,
  }

  // Content that gets shorter moves the scroller up, and may have grown again before anybody hears of that.
  const isByContent = state.following && box.scrollHeight !== state.lastScrollHeight
  if (moved < -1 && !isAtBottom && (isByUser || (distance > clearlyAbove && !isByContent))) {
    return { ...next, following: false, upwardUntil: Math.max(state.upwardUntil, now + upwardMs), smoothUntil: 0 }
  }
  if (state.following) return { ...next, following: !(distance > nearBottom && isByUser && now > state.smoothUntil) }
  const isBack = next.above <= atBottom || (comesDown && distance <= nearBottom)
  return { ...next, following: isBack && now > state.upwardUntil }
}
