/**
 * How popups, panels and toasts arrive and leave. An element carries `data-starting-style` for the frame in which it
 * appears, and `data-ending-style` until its way out has ended; style sheets say what happens in between.
 */
import { afterFrame, afterFrameThenTask, afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

/** Ends the exit that an element is in, and puts it back as it was. */
const exits = new WeakMap<HTMLElement, Cleanup>()

export function setOpenAttributes(el: HTMLElement, open: boolean): void {
  el.toggleAttribute('data-open', open)
  el.toggleAttribute('data-closed', !open)
}

export function startEnterTransition(el: HTMLElement, onDone?: () => void): Cleanup {
  exits.get(el)?.()
  const running = transitionsOf(el).length > 0
  el.setAttribute('data-starting-style', '')
  // A closing element that opens again turns round where it is. Any other starts from its starting style.
  if (!running) for (const transition of transitionsOf(el)) transition.finish()
  let stopWaiting: Cleanup | undefined
  const cancelStart = afterFrameThenTask(() => {
    el.removeAttribute('data-starting-style')
    if (onDone) stopWaiting = waitForAnimations(el, onDone)
  })
  return () => {
    cancelStart()
    stopWaiting?.()
    el.removeAttribute('data-starting-style')
  }
}

const transitionsOf = (el: HTMLElement) => el.getAnimations().filter((animation) => animation instanceof CSSTransition)

export function startExitTransition(el: HTMLElement, onDone: () => void): Cleanup {
  exits.get(el)?.()
  el.removeAttribute('data-starting-style')
  el.setAttribute('data-ending-style', '')
  const wasInert = el.inert
  if (!wasInert) el.inert = true

  let stop: Cleanup | undefined
  const cleanUp = () => {
    if (exits.get(el) !== cleanUp) return
    exits.delete(el)
    stop?.()
    el.removeAttribute('data-ending-style')
    if (!wasInert) el.inert = false
  }
  exits.set(el, cleanUp)

  let atOnce = true
  const stopWaiting = waitForAnimations(el, () => {
    if (atOnce) cleanUp()
    else {
      // Whoever hears of the end takes the element away, which may need a moment: it must not flash up again.
      stop = afterFrame(() => {
        stop = afterFrame(cleanUp)
      })
    }
    onDone()
  })
  atOnce = false
  stop ??= stopWaiting
  return cleanUp
}

/** Calls back once nothing moves any more in the element: at once when nothing does. */
export function waitForAnimations(el: HTMLElement, onDone: () => void): Cleanup {
  const animations = el.getAnimations({ subtree: true })
  if (!animations.length) {
    onDone()
    return () => {}
  }
  let waiting = true
  const finish = () => {
    if (!waiting) return
    cancel()
    onDone()
  }
  const remaining = animations.map(({ effect, currentTime }) => {
    const end = Number(effect?.getComputedTiming().endTime)
    return Number.isFinite(end) ? end - Number(currentTime ?? 0) : 0
  })
  const longest = Math.max(
    transitionTimeMs(getComputedStyle(el)),
    transitionTimeMs(getComputedStyle(el, '::backdrop')),
    ...remaining.filter(Number.isFinite),
  )
  const cancelLimit = afterTask(finish, longest + 50)
  const cancel = () => {
    waiting = false
    cancelLimit()
  }
  Promise.allSettled(animations.map(({ finished }) => finished)).then(finish)
  return cancel
}

const times = (list: string) =>
  list.split(',').map((item) => (Number.parseFloat(item) || 0) * (item.trim().endsWith('ms') ? 1 : 1000))

/** How long the style says that an element moves. Animations that never end count once. */
export function transitionTimeMs(style: CSSStyleDeclaration): number {
  const delays = times(style.transitionDelay)
  const transitions = times(style.transitionDuration).map((time, at) => time + delays[at % delays.length]!)
  const counts = style.animationIterationCount.split(',').map((count) => Number.parseFloat(count) || 1)
  const waits = times(style.animationDelay)
  const animations = times(style.animationDuration).map(
    (time, at) => time * counts[at % counts.length]! + waits[at % waits.length]!,
  )
  return Math.max(0, ...transitions, ...animations)
}
