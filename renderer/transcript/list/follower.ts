/** Keeps a scroller at its bottom by the rules of `follow.ts`. Its state lives outside React: every event sees the latest. */
import { createStore } from 'zustand/vanilla'
import type { Off } from '#core/signal.ts'
import { isComposing, isRtlElement } from '#renderer/kit/core/page/dom.ts'
import { prefersReducedMotion } from '#renderer/kit/styled/motion.ts'
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'
import {
  distanceFromBottom,
  FOLLOWING,
  type FollowState,
  followRequest,
  hasNothingToScroll,
  nextFollowState,
  SMOOTH_MS,
  userAway,
  userBack,
  userGesture,
  WORTH_GLIDING,
} from './follow.ts'
import { isEndKeyForTranscript } from './keys.ts'

/** A press this near the edge is on the scroll bar. In px, as is how far a finger must move. */
const scrollBarWidth = 20
const touchSlack = 2

const upKeys = new Set(['ArrowUp', 'PageUp', 'Home'])
const downKeys = new Set(['ArrowDown', 'PageDown', ' '])

/** What has a menu opens it elsewhere. */
const openers = 'button:is([aria-expanded="false"]:not([aria-haspopup]), [data-code-expand-footer])'
const growingThought = '[data-kind="thinking"] button:has(> [data-state="running"])'

const now = () => performance.now()

export type Follower = ReturnType<typeof createFollower>

export function createFollower() {
  const store = createStore<FollowState>(() => FOLLOWING)
  const { getState: state } = store
  let scroller: HTMLElement | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  /** One thing at a time waits for its moment: the end of a glide, or the end of the way up. */
  function later(run: () => void, ms: number) {
    clearTimeout(timer)
    timer = setTimeout(run, ms)
  }

  function set(next: FollowState) {
    const before = state()
    store.setState(next)
    // Who is at the bottom when their way up is over moves no more, and no event would tell.
    if (next.upwardUntil > before.upwardUntil) later(look, next.upwardUntil - now() + 5)
  }

  function look() {
    if (scroller) set(nextFollowState(state(), scroller, now()))
  }

  /** To the bottom, if the transcript follows and doesn't glide there. */
  function pin() {
    if (!scroller || !state().following) return
    if (now() <= state().smoothUntil && distanceFromBottom(scroller) > WORTH_GLIDING) return
    const { scrollHeight } = scroller
    scroller.scrollTop = scrollHeight
    store.setState({ above: 0, lastDistance: 0, lastScrollTop: scroller.scrollTop, lastScrollHeight: scrollHeight })
  }

  function follow(wantsSmooth = false) {
    if (!scroller) return
    const smooth = wantsSmooth && !prefersReducedMotion() && distanceFromBottom(scroller) > WORTH_GLIDING
    clearTimeout(timer)
    set({ ...followRequest(state(), now(), smooth), userUntil: 0, lastScrollTop: scroller.scrollTop })
    if (!smooth) return pin()
    scroller.scrollTo({ top: scroller.scrollHeight, behavior: 'smooth' })
    later(() => follow(), SMOOTH_MS)
  }

  const leave = () => set(userAway(state(), now()))
  const gesture = () => set(userGesture(state(), now()))

  /** `content` is all that is inside the scroller. */
  function attach(element: HTMLElement, content: HTMLElement): Off {
    scroller = element
    // The list is about to look where the scroller stands. At the top, it would draw the first cells, and then the last again.
    pin()
    const ending = new AbortController()
    const on = <Name extends keyof HTMLElementEventMap>(
      name: Name,
      listener: (event: HTMLElementEventMap[Name]) => void,
      options: AddEventListenerOptions = { passive: true },
    ) => element.addEventListener(name, listener, { ...options, signal: ending.signal })

    /** Below zero is towards the top. */
    function move(way: number) {
      if (way > 0) {
        gesture()
        // Where the content has ended at their place, nothing moves that would tell.
        set(userBack(state()))
        if (!state().following) look()
      } else if (way < 0 && !hasNothingToScroll(element)) leave()
    }

    let fingerY = 0
    on('scroll', () => {
      // A pin is heard of one picture later. The content may have grown again by then, but nobody has moved.
      if (!state().following || element.scrollTop !== state().lastScrollTop) look()
    })
    on('wheel', ({ deltaY }) => move(deltaY))
    on('touchstart', ({ touches }) => (fingerY = touches[0]?.clientY ?? 0))
    on('touchmove', ({ touches }) => {
      const y = touches[0]?.clientY ?? fingerY
      if (Math.abs(fingerY - y) > touchSlack) move(fingerY - y)
      fingerY = y
    })
    on('pointerdown', ({ clientX }) => {
      const { left, right } = element.getBoundingClientRect()
      if ((isRtlElement(element) ? clientX - left : right - clientX) <= scrollBarWidth) gesture()
    })
    on('keydown', hearKey, {})
    on('click', hearClick, { capture: true })

    function hearKey(event: KeyboardEvent) {
      if (isComposing(event) || event.getModifierState('AltGraph') || isEditableTarget(event.target)) return
      if (upKeys.has(event.key)) move(-1)
      else if (downKeys.has(event.key)) move(1)
      else if (isEndKeyForTranscript(event)) {
        event.preventDefault()
        follow(true)
      }
    }

    /** What the person opens stays under their pointer. What they close may bring the bottom to them. */
    function hearClick({ target }: MouseEvent) {
      const opener = target instanceof Element && target.closest(openers)
      if (!opener) return set(userBack(state()))
      const { following, lastDistance } = state()
      set({ ...userAway(state(), now()), lastDistance })
      // They open a thought that still grows to see it grow, for as long as its beginning stays in view too.
      if (following && opener.matches(growingThought)) {
        requestAnimationFrame(() => hasRoomBelow(opener) && follow())
      }
    }

    const hasRoomBelow = (opener: Element) =>
      distanceFromBottom(element) < opener.getBoundingClientRect().top - element.getBoundingClientRect().top

    // It reports after the layout and before the picture, so the newest line never leaves its place.
    const sizes = new ResizeObserver(() => (state().following ? pin() : look()))
    sizes.observe(element)
    sizes.observe(content)

    return () => {
      ending.abort()
      sizes.disconnect()
      clearTimeout(timer)
      scroller = null
    }
  }

  return { store, attach, pin, follow, leave }
}
