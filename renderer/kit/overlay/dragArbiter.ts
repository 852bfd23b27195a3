import { listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { type DragOptions, farthest, startDrag, suppressNextClick } from './drag.ts'

export interface PickedDragOptions extends DragOptions {
  /** Asked at each move: no answer waits on, false drops the gesture, true starts the drag. */
  pick(move: PointerEvent): boolean | null | void
  /** The pointer was released before anything was picked. */
  onTap?(event: PointerEvent): void
}

export interface DragArbiter {
  /** Whether a press may start something: of the first finger or the main button, while nothing else goes on. */
  accepts(pressed: PointerEvent): boolean
  start(el: HTMLElement, pressed: PointerEvent, options: DragOptions): void
  startOnMove(el: HTMLElement, pressed: PointerEvent, options: PickedDragOptions): void
  cancel(): void
}

/** Lets a component do one gesture at a time. The end of its owner ends the gesture. */
export function createDragArbiter(onDestroy?: (run: () => void) => void): DragArbiter {
  let current: { pointerType: string; cancel: Cleanup } | null = null

  const cancel = () => {
    const gesture = current
    current = null
    gesture?.cancel()
  }
  onDestroy?.(cancel)

  function start(el: HTMLElement, pressed: PointerEvent, options: DragOptions) {
    const gesture = {
      pointerType: pressed.pointerType,
      cancel() {
        abort()
        options.onEnd?.(pressed, true)
      },
    }
    const leave = () => {
      if (current === gesture) current = null
    }
    const { onStart } = options
    const abort = startDrag(el, pressed, {
      ...options,
      onStart:
        onStart &&
        ((event) => {
          const accepted = onStart(event)
          if (accepted === false) leave()
          return accepted
        }),
      onEnd(event, cancelled) {
        leave()
        options.onEnd?.(event, cancelled)
      },
    })
    current = gesture
  }

  function startOnMove(el: HTMLElement, pressed: PointerEvent, { pick, onTap, ...options }: PickedDragOptions) {
    const doc = el.ownerDocument
    const ofPointer = (handle: (event: PointerEvent) => void) => (event: PointerEvent) => {
      if (event.pointerId === pressed.pointerId) handle(event)
    }
    const stopWaiting = () => {
      for (const each of stops) each()
      if (current === waiting) current = null
    }
    const begin = (move: PointerEvent) =>
      start(el, move, {
        ...options,
        onEnd(event, cancelled) {
          // The drag itself began late and saw no way to speak of. The pointer did move, and no click is meant.
          if (!cancelled && farthest(pressed, event) >= 3 && farthest(move, event) < 3) suppressNextClick(doc)
          options.onEnd?.(event, cancelled)
        },
      })
    const stops = [
      listen(
        doc,
        'pointermove',
        ofPointer((move) => {
          const picked = pick(move)
          if (picked === undefined || picked === null) return
          stopWaiting()
          if (picked) begin(move)
        }),
      ),
      listen(
        doc,
        'pointerup',
        ofPointer((event) => {
          stopWaiting()
          onTap?.(event)
        }),
      ),
      listen(doc, 'pointercancel', ofPointer(stopWaiting)),
    ]
    const waiting = { pointerType: pressed.pointerType, cancel: stopWaiting }
    current = waiting
  }

  return {
    accepts(pressed) {
      const second = !pressed.isPrimary && pressed.pointerType !== 'mouse'
      if (pressed.button !== 0 || second || pressed.defaultPrevented) return false
      // Its release never arrived.
      if (current?.pointerType === pressed.pointerType) cancel()
      return current === null
    },
    start,
    startOnMove,
    cancel,
  }
}
