/** Press and hold: a finger opens a context menu with it. While it lasts, style sheets see `data-holding`. */
import { eventTarget, listen } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { suppressNextClick } from '#renderer/kit/overlay/drag.ts'

export type HoldInput = 'mouse' | 'touch' | 'pen' | 'keyboard'

interface HoldStart {
  /**
   * For `onPress` and `onHold` the event that began the hold, for `onEnd` the one that ended it.
   */
  event: Event
  input: HoldInput
}

export interface LongPressOptions {
  /** In ms. */
  delay?: number
  /** How far the pointer may stray, in px. */
  tolerance?: number
  /**
   * Compared with the event's `key`. An empty list leaves the keyboard alone.
   */
  keys?: readonly string[]
  /** Held on, it fires again each so many ms. */
  repeat?: number
  /**
   * Asked at the start and before each firing, not in between.
   */
  disabled?(): boolean
  /** False: this press is none of ours. */
  onPress?(start: HoldStart): boolean | void
  /** False: it fires no more. `count` begins at 1. */
  onHold?(hold: HoldStart & { count: number }): boolean | void
  /**
   * `held` says that it fired at least once. Both can be true, as when Escape comes after the
   * first firing.
   */
  onEnd?(end: HoldStart & { held: boolean; canceled: boolean }): void
}

interface Hold {
  input: HoldInput
  /** Which pointer, or which key. */
  by: number | string
  held: boolean
  stop(): void
}

/**
 * Follows one hold at a time. `start` sets the timer and the listeners, `fire` runs when the delay
 * is over, and `end` takes all of it down before it reports. The cleanup drops a running hold
 * without calling `onEnd`.
 */
export function bindLongPress(
  el: HTMLElement,
  { delay = 500, tolerance = 10, keys = [' ', 'Enter'], repeat, disabled, onPress, onHold, onEnd }: LongPressOptions,
): Cleanup {
  const doc = el.ownerDocument
  let active: Hold | null = null
  let stopSwallowing: Cleanup | undefined

  function start(event: Event, input: HoldInput, by: Hold['by'], follow: () => Cleanup[]): boolean {
    if (active || disabled?.() || onPress?.({ event, input }) === false) return false
    let stopTimer: Cleanup | undefined
    const stops = [...follow(), ...followAny()]
    const hold: Hold = {
      ...{ input, by, held: false },
      stop() {
        active = null
        stopTimer?.()
        for (const stop of stops) stop()
        el.removeAttribute('data-holding')
        el.removeAttribute('data-held')
      },
    }
    const fire = (count: number) => {
      // It may have been disabled during the wait; then it neither fires nor repeats.
      if (active !== hold || disabled?.()) return
      hold.held = true
      el.setAttribute('data-held', '')
      const goesOn = onHold?.({ event, input, count }) !== false
      // `onHold` may itself have ended the hold, and a timer set after that would be stopped by
      // nobody. With a delay of 500 and a repeat of 100 it fires at about 500, 600 and 700 ms.
      if (goesOn && repeat && active === hold) stopTimer = afterTask(() => fire(count + 1), repeat)
    }
    active = hold
    stopTimer = afterTask(() => fire(1), delay)
    el.setAttribute('data-holding', '')
    return true
  }

  function end(event: Event, canceled: boolean) {
    if (!active) return
    const { input, by, held, stop } = active
    // Comes before the handlers and the click, so that an event they cause, such as a blur, finds
    // no hold to end a second time.
    stop()
    if (typeof by === 'string') {
      // If the focus has gone elsewhere, the release of the key doesn't reach this element, and
      // there is nothing to swallow.
      if (canceled && (el.getRootNode() as Document | ShadowRoot).activeElement === el) swallowKey(by)
    } else if ((held || canceled) && event.type !== 'pointercancel') {
      // After a `pointercancel` the browser sends no click, so suppressing one could hit a later
      // click that is meant.
      suppressNextClick(doc, event.type !== 'pointerup', by)
    }
    onEnd?.({ event, input, held, canceled })
    // The key's own effect was prevented when the hold began, so a short press has to click by
    // itself.
    if (input === 'keyboard' && !held && !canceled) el.click()
  }

  const cancel = (event: Event) => end(event, true)

  /** Each hold also ends, without effect, by Escape and when the focus goes. */
  const followAny = () => [
    listen(
      doc,
      'keydown',
      (event) => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        // Listening in the capture phase and stopping here keeps this Escape from also closing a
        // popup around the element.
        event.stopPropagation()
        cancel(event)
      },
      true,
    ),
    listen(el, 'blur', cancel),
    listen(doc.defaultView ?? window, 'blur', cancel),
  ]

  // Pointers -----------------------------------------------------------------------------------------------------------

  function pointerdown(event: PointerEvent) {
    const { pointerId, clientX, clientY, pointerType } = event
    if (event.button !== 0 || event.defaultPrevented || (!event.isPrimary && pointerType !== 'mouse')) return
    const input = (pointerType || 'mouse') as HoldInput
    const isOurs = (other: PointerEvent) => other.pointerId === pointerId
    start(event, input, pointerId, () => [
      listen(doc, 'pointermove', (move) => {
        if (!isOurs(move)) return
        // Moving by 8 and 6 px makes exactly 10, which is still within the default tolerance. Once
        // it has fired, the distance no longer matters.
        const distance = Math.hypot(move.clientX - clientX, move.clientY - clientY)
        // A mouse let go outside the window may send no `pointerup`. A move without buttons then
        // shows that it is over.
        if (input === 'mouse' && !move.buttons) end(move, false)
        else if (!active?.held && distance > tolerance) cancel(move)
      }),
      listen(doc, 'pointerup', (up) => isOurs(up) && end(up, false)),
      listen(doc, 'pointercancel', (lost) => isOurs(lost) && cancel(lost)),
      listen(doc, 'contextmenu', (menu) => input !== 'mouse' && menu.preventDefault()),
    ])
  }

  // Keys ---------------------------------------------------------------------------------------------------------------

  function keydown(event: KeyboardEvent) {
    const { key } = event
    // Keys pressed in something inside the element are not for it.
    if (eventTarget(event) !== el || !keys.includes(key)) return
    // A key that is held down keeps sending `keydown`, and those must not press the button or
    // scroll the page.
    if (active?.input === 'keyboard') {
      event.preventDefault()
      return
    }
    if (event.repeat || event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
    const started = start(event, 'keyboard', key, () => [
      listen(doc, 'keyup', (up) => {
        if (up.key !== key) return
        // The space bar presses a button on its release, which would add a second click to the one
        // from `end`.
        up.preventDefault()
        end(up, false)
      }),
    ])
    // When no hold has begun, the key keeps its usual effect.
    if (started) event.preventDefault()
  }

  /** A key whose hold was given up is still down: it must not press the button when it is let go. */
  function swallowKey(key: string) {
    stopSwallowing?.()
    const swallow = (event: KeyboardEvent) => {
      if (event.key !== key) return
      event.preventDefault()
      // Repeated `keydown` events are swallowed as well, until the release or a blur ends it.
      if (event.type === 'keyup') stopSwallowing?.()
    }
    const stops = [
      listen(el, 'keydown', swallow, true),
      listen(el, 'keyup', swallow, true),
      listen(el, 'blur', () => stopSwallowing?.()),
    ]
    stopSwallowing = () => {
      for (const stop of stops) stop()
    }
  }

  // Lets a style sheet time its animation to the same delay.
  el.style.setProperty('--hold-delay', `${delay}ms`)
  el.style.setProperty('-webkit-touch-callout', 'none')
  const stops = [listen(el, 'pointerdown', pointerdown), listen(el, 'keydown', keydown)]
  return () => {
    active?.stop()
    stopSwallowing?.()
    for (const stop of stops) stop()
    el.style.removeProperty('--hold-delay')
    el.style.removeProperty('-webkit-touch-callout')
  }
}
