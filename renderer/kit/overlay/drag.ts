/** Following one pointer from its press to its release. */
import { listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

export interface DragState {
  x: number
  y: number
  /** Since the last report. */
  movementX: number
  movementY: number
  /** The pointer is locked: it moves without leaving its place. */
  locked: boolean
  event: PointerEvent
}

export interface DragOptions {
  /** In px: what stays below it is a press. */
  threshold?: number
  /** Answers false to refuse. */
  onStart?(event: PointerEvent): boolean | void
  /** At most once a frame. */
  onMove?(state: DragState): void
  onEnd?(event: PointerEvent, cancelled: boolean): void
  cancelOnEscape?: boolean
  /** Lets a mouse go on beyond the edge of the screen. */
  lock?: boolean
}

const REAL_MOVE = 3

export const farthest = (from: PointerEvent, to: PointerEvent) =>
  Math.max(Math.abs(to.clientX - from.clientX), Math.abs(to.clientY - from.clientY))

/** What ends a drag without telling anybody. */
export function startDrag(el: HTMLElement, pressed: PointerEvent, options: DragOptions): Cleanup {
  const { threshold, onStart, onMove, onEnd, cancelOnEscape, lock } = options
  const doc = el.ownerDocument
  const { pointerId } = pressed
  const state: DragState = { x: 0, y: 0, movementX: 0, movementY: 0, locked: false, event: pressed }
  let started = threshold === undefined && !onStart
  let moved = false
  let last = pressed
  let frame = 0
  let stopEscape: Cleanup | undefined

  const isLocked = () => doc.pointerLockElement === el

  const report = () => {
    frame = 0
    onMove?.({ ...state })
    state.movementX = 0
    state.movementY = 0
  }

  const stop = () => {
    cancelAnimationFrame(frame)
    frame = 0
    for (const each of stops) each()
    stopEscape?.()
    if (el.hasPointerCapture(pointerId)) el.releasePointerCapture(pointerId)
    if (isLocked()) doc.exitPointerLock()
  }

  const end = (event: PointerEvent, cancelled: boolean) => {
    if (frame) {
      cancelAnimationFrame(frame)
      report()
    }
    stop()
    onEnd?.(event, cancelled)
  }

  const begin = () => {
    started = true
    if (cancelOnEscape) stopEscape = listen(doc, 'keydown', hearEscape, true)
  }

  function hearEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    if (moved) suppressNextClick(doc, true, pointerId)
    end(state.event, true)
  }

  function move(event: PointerEvent) {
    // The release happened outside the window.
    if (event.pointerType === 'mouse' && event.buttons === 0) return end(event, false)
    if (!started) {
      if (threshold !== undefined && farthest(pressed, event) < threshold) return
      if (onStart?.(event) === false) return stop()
      begin()
    }
    if (!moved && farthest(pressed, event) >= REAL_MOVE) {
      moved = true
      if (lock && event.pointerType === 'mouse') requestLock(el)
    }
    state.locked = isLocked()
    state.movementX += state.locked ? event.movementX : event.clientX - last.clientX
    state.movementY += state.locked ? event.movementY : event.clientY - last.clientY
    state.x = event.clientX
    state.y = event.clientY
    state.event = event
    last = event
    frame ||= requestAnimationFrame(report)
  }

  const ofPointer = (handle: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === pointerId) handle(event)
  }
  const stops = [
    listen(doc, 'pointermove', ofPointer(move)),
    listen(
      doc,
      'pointerup',
      ofPointer((event) => {
        if (moved) suppressNextClick(doc)
        end(event, false)
      }),
    ),
    listen(
      doc,
      'pointercancel',
      ofPointer((event) => end(event, true)),
    ),
  ]
  if (started) begin()
  try {
    el.setPointerCapture(pointerId)
  } catch {
    // The pointer is up already, or was made by a program.
  }
  return stop
}

function requestLock(el: HTMLElement) {
  try {
    Promise.resolve(el.requestPointerLock()).catch(() => {})
  } catch {
    // Then the drag ends at the edge of the screen.
  }
}

/**
 * Swallows the click that the browser makes of a drag. It comes in the task of the release; `untilReleased`: the pointer
 * is still down.
 */
export function suppressNextClick(doc: Document, untilReleased = false, pointerId?: number): void {
  const isOurs = (event: Event) => pointerId === undefined || (event as PointerEvent).pointerId === pointerId
  const stop = () => {
    for (const each of stops) each()
  }
  const stopSoon = () => setTimeout(stop)
  const stops = [
    listen(
      doc,
      'click',
      (event) => {
        if (!isOurs(event)) return
        event.preventDefault()
        event.stopPropagation()
        stop()
      },
      true,
    ),
    listen(doc, 'pointerdown', (event) => isOurs(event) && stop(), true),
  ]
  if (!untilReleased) stopSoon()
  else {
    for (const type of ['pointerup', 'pointercancel']) {
      stops.push(listen(doc, type, (event) => isOurs(event) && stopSoon(), true))
    }
  }
}
