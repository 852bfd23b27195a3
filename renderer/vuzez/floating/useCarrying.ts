/** Moves the window by its creature: the pointer carries it, and the arrow keys push it. */
import { type KeyboardEvent, type PointerEvent, useRef } from 'react'
import type { FloatingApi } from '#core/bridge/hostApi.ts'

/** Less is a click. */
const THRESHOLD = 4
const STEP = 10
const LARGE_STEP = 40

/**
 * Screen axes: y grows downwards, so up is negative.
 */
const directions: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

export function useCarrying(host: Pick<FloatingApi, 'move'> | null, onClick: () => void) {
  const drag = useRef<{ x: number; y: number; isMoving: boolean } | null>(null)
  // Set when a real drag ends and read by the click that the browser may send right after it,
  // which would otherwise count as a click on the creature.
  const endsDrag = useRef(false)

  function letGo() {
    if (drag.current?.isMoving) {
      endsDrag.current = true
      host?.move({ phase: 'end' })
    }
    drag.current = null
  }

  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0) return
      // A drag that ended without a click leaves this set, and it would swallow the next one.
      endsDrag.current = false
      drag.current = { x: event.screenX, y: event.screenY, isMoving: false }
      // Moves keep coming here even when the pointer gets ahead of the window and leaves the
      // element.
      event.currentTarget.setPointerCapture(event.pointerId)
    },
    onPointerMove({ screenX, screenY }: PointerEvent) {
      const from = drag.current
      if (!from) return
      // Measured from the press, not from the last move, and in screen coordinates, which don't
      // shift as the window itself moves.
      const [dx, dy] = [Math.round(screenX - from.x), Math.round(screenY - from.y)]
      if (!from.isMoving) {
        // A shift of 3 by 2 is about 3.6 long and stays a click; 4 by 0 starts the move. Once
        // started, coming back near the press doesn't undo it.
        if (Math.hypot(dx, dy) < THRESHOLD) return
        from.isMoving = true
        host?.move({ phase: 'start' })
      }
      host?.move({ phase: 'move', dx, dy })
    },
    onPointerUp: letGo,
    onPointerCancel: letGo,
    onKeyDown(event: KeyboardEvent) {
      endsDrag.current = false
      const direction = directions[event.key]
      if (!direction) return
      event.preventDefault()
      // ArrowLeft sends dx -10, and with Shift -40.
      const step = event.shiftKey ? LARGE_STEP : STEP
      host?.move({ phase: 'nudge', dx: direction[0] * step, dy: direction[1] * step })
    },
    onClick() {
      if (!endsDrag.current) onClick()
      endsDrag.current = false
    },
  }
}
