/** Which presses and touches are meant for a sheet, told to it as events of `reduceSheet`. */
import { closestComposed, listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { suppressNextClick } from '#renderer/kit/overlay/drag.ts'
import { belongsToSheet, isLargest, type SheetConfig, type SheetEvent, type SheetState } from './reduceSheet.ts'
import { findScrollArea, scrollStateOf } from './scrollAreas.ts'
import { createVelocityTracker } from './velocity.ts'

/** What a finger does something else with. */
const NO_DRAG = 'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [data-drawer-no-drag]'
/** What a mouse presses. */
const NO_MOUSE_DRAG =
  'a[href], button, label, summary, [role="button"], [role="link"], [role="slider"], [tabindex]:not([tabindex="-1"])'

/** In a sheet within a sheet, only that one is moved. */
const isOwn = (sheet: HTMLElement, node: EventTarget | null): node is Element =>
  node instanceof Element && closestComposed(node, '[data-driver]') === sheet

interface HandNeeds {
  sheet: HTMLElement
  config(): SheetConfig
  state(): SheetState
  /** A sheet on its way out can't be held. */
  canBeHeld(): boolean
  /**
   * The state has to be up to date when this returns: `touchMove` looks at the phase right after
   * it.
   */
  send(event: SheetEvent, cause: Event): void
}

interface Place {
  clientX: number
  clientY: number
}

export function watchHand({ sheet, config, state, canBeHeld, send }: HandNeeds) {
  const doc = sheet.ownerDocument
  const speed = createVelocityTracker()
  // Stays after the release, as a list that was flung goes on scrolling.
  let area: HTMLElement | null = null
  let touch: Touch | null = null
  let letGoOfMouse: Cleanup | undefined

  const isMeant = (target: EventTarget | null): target is Element =>
    canBeHeld() && isOwn(sheet, target) && !target.closest(NO_DRAG)

  // The speed starts afresh, or the last press would count towards this one. The area is found
  // once, for the whole press.
  function press(event: Event, { clientX: x, clientY: y }: Place, pointer: 'touch' | 'mouse' | 'pen') {
    area = findScrollArea(event.target, sheet)
    speed.reset()
    speed.add(event.timeStamp, y)
    send({ type: 'down', time: event.timeStamp, x, y, pointer }, event)
  }

  const move = (event: Event, { clientX: x, clientY: y }: Place) =>
    send({ type: 'move', x, y, scroll: area ? scrollStateOf(area) : undefined }, event)

  // A cancelled press is let go without speed, whatever the hand did before.
  function release(event: Event, cancelled: boolean) {
    area?.style.removeProperty('overscroll-behavior')
    const velocity = cancelled ? 0 : speed.velocity(event.timeStamp)
    send({ type: 'up', time: event.timeStamp, velocity }, event)
  }

  // Touches --------------------------------------------------------------------------------------------------------------

  const tracked = ({ changedTouches }: TouchEvent) =>
    [...changedTouches].find((each) => each.identifier === touch?.identifier)

  function touchStart(event: TouchEvent) {
    // The end of a touch is never heard when its element has left the page meanwhile.
    if (touch && ![...event.touches].some((each) => each.identifier === touch!.identifier)) {
      touch = null
      release(event, true)
    }
    // A second finger starts nothing; the first one goes on being followed.
    if (touch || event.touches.length > 1 || !isMeant(event.target)) return
    touch = event.changedTouches[0]!
    press(event, touch, 'touch')
  }

  function touchMove(event: TouchEvent) {
    const now = tracked(event)
    if (!touch || !now) return
    const before = state().phase
    speed.add(event.timeStamp, now.clientY)
    move(event, now)
    const { phase, extent } = state()
    if (phase === 'dragging') {
      // A move that can't be cancelled belongs to a scroll that the browser has begun. Then the
      // area is at least kept from passing that scroll on at its end, until `release` takes the
      // style away.
      if (event.cancelable) event.preventDefault()
      else if (before !== 'dragging') area?.style.setProperty('overscroll-behavior', 'none')
    } else if (phase === 'pending' && event.cancelable) {
      // Once the browser has begun to scroll, it doesn't stop for us.
      const [across, along] = [Math.abs(now.clientX - touch.clientX), now.clientY - touch.clientY]
      // From (100, 300) to (103, 290) a finger goes 3 across and 10 up: without a scroll area that
      // is the sheet's, and the browser is stopped. From (100, 300) to (110, 296) it goes 10
      // across and 4 up, which is left to the browser.
      const isSheets = !area || belongsToSheet(along < 0, scrollStateOf(area).atStart, isLargest(extent, config()))
      if (Math.abs(along) >= across && isSheets) event.preventDefault()
    }
  }

  const touchEnd = (event: TouchEvent) => {
    if (!touch || !tracked(event)) return
    touch = null
    release(event, event.type === 'touchcancel')
  }

  // Mouse and pen --------------------------------------------------------------------------------------------------------

  function pointerDown(event: PointerEvent) {
    const { pointerType, pointerId, button, target } = event
    // Touch has its own events, and would count twice if heard here too. `letGoOfMouse` is set for
    // as long as a press lasts, so a second can't begin within it.
    if (pointerType === 'touch' || button !== 0 || letGoOfMouse || !isMeant(target)) return
    // The match may lie outside: a wrapper with `tabindex="0"` around the sheet doesn't stop a
    // drag, a button in the sheet does.
    if (target.closest(NO_MOUSE_DRAG) && sheet.contains(target.closest(NO_MOUSE_DRAG))) return
    let dragged = false
    let stopSelecting: Cleanup | undefined

    function pointerMove(moved: PointerEvent) {
      if (moved.pointerId !== pointerId) return
      const all = moved.getCoalescedEvents()
      // The browser may gather several moves into one event. The speed is measured from each of
      // them, the place only from the event itself.
      for (const each of all.length ? all : [moved]) speed.add(each.timeStamp, each.clientY)
      move(moved, moved)
      // What follows happens once, and only for a real drag: a press that never becomes one leaves
      // the selection alone and remains a click.
      if (dragged || state().phase !== 'dragging') return
      dragged = true
      doc.getSelection()?.removeAllRanges()
      sheet.style.userSelect = 'none'
      stopSelecting = () => sheet.style.removeProperty('user-select')
      try {
        sheet.setPointerCapture(pointerId)
      } catch {
        // It is up already.
      }
    }
    function pointerUp(up: PointerEvent) {
      if (up.pointerId !== pointerId) return
      letGoOfMouse?.()
      release(up, up.type === 'pointercancel')
      // Else the end of a drag could click on what lies under the pointer.
      if (dragged) suppressNextClick(doc)
    }
    // On the document, as the pointer may leave the sheet before it is captured.
    const stops = [
      listen(doc, 'pointermove', pointerMove, true),
      listen(doc, 'pointerup', pointerUp, true),
      listen(doc, 'pointercancel', pointerUp, true),
    ]
    letGoOfMouse = () => {
      letGoOfMouse = undefined
      stopSelecting?.()
      for (const stop of stops) stop()
    }
    press(event, event, pointerType === 'pen' ? 'pen' : 'mouse')
  }

  // Only touch moves are ever prevented. For touch listeners on the document some browsers take
  // passive for granted, so the one for moves has to say false, or its `preventDefault` would do
  // nothing.
  const passive = { capture: true, passive: true }
  const stops = [
    listen(doc, 'touchstart', touchStart, passive),
    listen(doc, 'touchmove', touchMove, { capture: true, passive: false }),
    listen(doc, 'touchend', touchEnd, passive),
    listen(doc, 'touchcancel', touchEnd, passive),
    listen(sheet, 'pointerdown', pointerDown),
  ]
  return {
    /** What scrolls under the hand. */
    area: () => area,
    // Ends a mouse press without sending an `up`.
    stop() {
      letGoOfMouse?.()
      for (const stop of stops) stop()
    },
  }
}
