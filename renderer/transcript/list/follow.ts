/**
 * Whether the transcript keeps its newest line in view. It does until the person moves away from it, and again once they
 * are back. The scroller moves by itself too, as content grows and shrinks, so a movement counts as theirs only shortly
 * after a gesture, or when it leads clearly upwards.
 */

/** Times are milliseconds of the page's monotonic clock. */
export interface FollowState {
  following: boolean
  lastScrollTop: number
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
  lastScrollTop: 0,
  userUntil: 0,
  upwardUntil: 0,
  smoothUntil: 0,
}

export const distanceFromBottom = ({ scrollHeight, clientHeight, scrollTop }: ScrollBox) =>
  Math.max(0, scrollHeight - clientHeight - scrollTop)

export const hasNothingToScroll = ({ scrollHeight, clientHeight }: ScrollBox) => scrollHeight - clientHeight <= atBottom

export const userGesture = (state: FollowState, now: number): FollowState => ({ ...state, userUntil: now + gestureMs })

export const userAway = (state: FollowState, now: number): FollowState => ({
  ...userGesture(state, now),
  following: false,
  upwardUntil: now + upwardMs,
  smoothUntil: 0,
})

export const followRequest = (state: FollowState, now: number, smooth: boolean): FollowState => ({
  ...state,
  following: true,
  upwardUntil: 0,
  smoothUntil: smooth ? now + SMOOTH_MS : 0,
})

/** After the scroller has moved. */
export function nextFollowState(state: FollowState, box: ScrollBox, now: number): FollowState {
  const moved = box.scrollTop - state.lastScrollTop
  const distance = distanceFromBottom(box)
  const isByUser = now <= state.userUntil
  const mayReturn = now > state.upwardUntil
  const next = { ...state, lastScrollTop: box.scrollTop }

  if (hasNothingToScroll(box) && mayReturn) return { ...next, following: true }
  if (moved < -1 && distance > atBottom && (isByUser || distance > clearlyAbove)) {
    return { ...next, following: false, upwardUntil: Math.max(state.upwardUntil, now + upwardMs), smoothUntil: 0 }
  }
  if (state.following) return { ...next, following: !(distance > nearBottom && isByUser && now > state.smoothUntil) }
  return { ...next, following: mayReturn && (distance <= atBottom || (distance <= nearBottom && moved > 0.5)) }
}
