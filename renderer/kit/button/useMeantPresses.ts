import { type MouseEvent, type PointerEvent, useRef } from 'react'

const DOUBLE_CLICK = { ms: 500, px: 4 }

/**
 * A press can put another button under the hand: the second one of a double click isn't meant for that. For an element around
 * both.
 */
export function useMeantPresses() {
  const last = useRef<{ at: number; x: number; y: number; button: Element | null } | null>(null)
  const isMeant = useRef(true)
  function heed(event: MouseEvent) {
    // Keys click too, without a number.
    if (isMeant.current || (event.type === 'click' && event.detail === 0)) return
    event.preventDefault()
    event.stopPropagation()
  }
  function press(event: PointerEvent) {
    const { timeStamp: at, clientX: x, clientY: y } = event
    const press = { at, x, y, button: (event.target as Element).closest('button') }
    const { current: before } = last
    const isSecond =
      before && at - before.at < DOUBLE_CLICK.ms && Math.hypot(x - before.x, y - before.y) <= DOUBLE_CLICK.px
    isMeant.current = !isSecond || before.button === press.button
    if (isMeant.current) last.current = press
    else event.stopPropagation()
  }
  return { onPointerDownCapture: press, onMouseDownCapture: heed, onClickCapture: heed }
}
