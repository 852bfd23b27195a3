/** One sheet while it is on the screen: what it measures, what moves it, and what follows it. */
import { listen } from '#renderer/kit/core/page/dom.ts'
import { trackKeyboardInset } from '#renderer/kit/core/page/keyboardInset.ts'
import { prefersReducedMotion } from '#renderer/kit/styled/motion.ts'
import { CLOSED, type DriverNeeds, styleTemporarily } from './driver.ts'
import { PointerDriver } from './pointerDriver.ts'
import { createSheetProgress } from './progress.ts'
import type { SnapReason } from './reduceSheet.ts'
import { findScrollArea } from './scrollAreas.ts'
import { ScrollSnapDriver } from './scrollSnapDriver.ts'
import { findSnapPoint, resolveSnapPoints, type SnapPoint, type SnapValue } from './snapPoints.ts'

export interface SheetOptions {
  /** Holds the sheet, and is as large as the window. */
  host: HTMLElement
  snapPoints: readonly SnapValue[]
  /**
   * A function, like the backdrop, so that the answer is current each time it is asked and can
   * change while the sheet is open.
   */
  dismissible(): boolean
  backdrop(): HTMLElement | null
  /** The sheet from which this one was opened. */
  parent: SheetController | undefined
  /** A hand has closed it. */
  onDismiss(event?: Event): void
  /** A hand would have closed it, had it been allowed to. */
  onDismissAttempt(event?: Event): void
}

export interface SheetController {
  readonly element: HTMLElement
  readonly parent: SheetController | undefined
  open(animate: boolean): void
  close(): void
  snapTo(value: SnapValue, reason: SnapReason): void
  /** Back to where it was before a hand closed it. */
  comeBack(): void
  nudge(): void
  snapPoints(): readonly SnapPoint[]
  destroy(): void
}

/** Presses go through it to what lies behind. */
const HOST_STYLE = {
  position: 'fixed',
  inset: '0 0 var(--keyboard-inset, 0px) 0',
  width: 'auto',
  height: 'auto',
  'max-width': 'none',
  'max-height': 'none',
  margin: '0',
  padding: '0',
  border: '0',
  background: 'transparent',
  color: 'inherit',
  overflow: 'visible',
  display: 'flex',
  'flex-direction': 'column',
  'justify-content': 'flex-end',
  'pointer-events': 'none',
}
/**
 * Takes presses again, which the host lets through, and keeps a scroll that reaches its end from
 * going on to the page behind.
 */
const SHEET_STYLE = { 'pointer-events': 'auto', 'overscroll-behavior': 'contain', 'will-change': 'translate' }

const ONLY_TOUCH = '(hover: none) and (pointer: coarse)'
const KEYBOARD_MS = 250
const KEYBOARD_EASING = 'cubic-bezier(0.38, 0.7, 0.125, 1)'
/** Between what one writes in and the keyboard. */
const CLEARANCE = 16

/**
 * From the nearest sheet to the outermost. It is given the parent, so the new sheet isn't among
 * them.
 */
function* sheetsBeneath(sheet: SheetController | undefined) {
  for (let at = sheet; at; at = at.parent) yield at.element
}

/**
 * Ties measuring, one driver and the progress together. The driver reports what happens through
 * `needs`; the controller remembers the place and passes the extents on. The sheet must be in the
 * document already, as it is measured at once, and destroy() has to be called to give both
 * elements their styles back.
 */
export function createSheetController(sheet: HTMLElement, options: SheetOptions): SheetController {
  const { host, parent } = options
  const doc = sheet.ownerDocument
  const view = doc.defaultView!
  // Asked once: the driver chosen by it stays for the life of this controller.
  const scrolls = matchMedia(ONLY_TOUCH).matches

  const undoStyles = [styleTemporarily(host, HOST_STYLE), styleTemporarily(sheet, SHEET_STYLE)]
  let points: readonly SnapPoint[] = []
  let container = 0
  let size = 0
  /** Where it was last sent: it stays there when its content or the window changes. */
  let kept: SnapValue | null = null

  const progress = createSheetProgress({
    sheet,
    host,
    backdrop: options.backdrop,
    beneath: [...sheetsBeneath(parent)],
    // A function, because each measurement puts a new array in place of `points`.
    extents: () => points.map(({ extent }) => extent),
  })

  /** Answers whether anything has changed. */
  function measure(): boolean {
    // The old array can be compared afterwards since measuring replaces it and never changes it.
    const before = { points, container, size }
    container = host.clientHeight
    size = sheet.offsetHeight
    // Falls back to 16 px when the font size can't be read as a number.
    const rem = Number.parseFloat(getComputedStyle(doc.documentElement).fontSize) || 16
    // In a host of 700 px with a sheet of 656 px, the values 0.5 and 1 give extents of 350 and
    // 656: no point is higher than the sheet. There is at least one point, so `points[0]` may be
    // used after this.
    points = resolveSnapPoints(options.snapPoints, { container, size, rem })
    return (
      container !== before.container ||
      size !== before.size ||
      points.length !== before.points.length ||
      points.some(({ id, extent }, at) => id !== before.points[at]!.id || extent !== before.points[at]!.extent)
    )
  }

  // Moving -----------------------------------------------------------------------------------------------------------------

  const needs: DriverNeeds = {
    sheet,
    host,
    config: () => ({ snapPoints: points, dismissible: options.dismissible() }),
    size: () => size,
    container: () => container,
    onSnap(id) {
      // Keeps the value and not the extent, so the place can be found again after a change of
      // size. If 0.5 and 1 fall together for short content, the one point left still answers to
      // both.
      kept = findSnapPoint(points, id)?.value ?? null
    },
    onRest(id) {
      // An id that belongs to no point counts as closed.
      progress.write(findSnapPoint(points, id)?.extent ?? CLOSED)
      if (id !== null) revealWaiting()
    },
    onDismiss: options.onDismiss,
    onDismissAttempt: options.onDismissAttempt,
    onFrame: progress.write,
    onMotion: progress.play,
    onMotionStart: progress.sync,
  }

  // What one writes in -----------------------------------------------------------------------------------------------------

  let waits = false

  function revealWaiting() {
    if (waits) reveal()
  }

  /** Scrolls the field that has the focus out from under the keyboard. */
  function reveal() {
    waits = false
    const focused = doc.activeElement
    // When the sheet itself has the focus there is no field to reveal.
    const area = focused !== sheet && findScrollArea(focused, sheet)
    if (!focused || !area) return
    const { top, bottom } = focused.getBoundingClientRect()
    const frame = area.getBoundingClientRect()
    const { visualViewport: seen } = view
    // The lower end of what can be seen: the area's own edge, or that of the visual viewport if
    // the keyboard reaches higher.
    const seenBottom = Math.min(frame.bottom, seen ? seen.offsetTop + seen.height : view.innerHeight)
    const below = bottom + CLEARANCE - seenBottom
    const above = top - CLEARANCE - frame.top
    // A field ending at 640 with 600 visible gives 640 + 16 - 600 = 56 px to scroll down.
    // Otherwise a top edge too close to the area's start gives a negative number and scrolls up,
    // and a field in full view gives 0. The lower edge goes first if both stick out.
    const by = below > 0 ? below : Math.min(0, above)
    if (by) area.scrollBy({ top: by, behavior: prefersReducedMotion() ? 'instant' : 'smooth' })
  }

  let topBefore = 0
  let rising: Animation | undefined
  const keyboard = {
    before() {
      // Read while an earlier glide may still be running, so the next one starts from where the
      // sheet is seen.
      topBefore = sheet.getBoundingClientRect().top
    },
    /** It glides to its new place above the keyboard. */
    after() {
      if (measure()) driver.relayout(true, keptId())
      reveal()
      // Cancelled before the new place is read, or the shift of the old glide would be counted in.
      rising?.cancel()
      // From 350 to 50 this is 300: the host starts 300 px lower, where the sheet was, and glides
      // to 0. Less than 1 px isn't worth an animation.
      const shift = topBefore - sheet.getBoundingClientRect().top
      if (Math.abs(shift) < 1 || prefersReducedMotion()) return
      const timing = { duration: KEYBOARD_MS, easing: KEYBOARD_EASING }
      rising = host.animate({ translate: [`0 ${shift}px`, '0 0'] }, timing)
    },
  }

  const keptId = () => findSnapPoint(points, kept)?.id

  const stopKeyboard = trackKeyboardInset(host, keyboard)
  const stopFocus = listen(sheet, 'focusin', () => {
    // Scrolling waits while the sheet moves, and is made up for when it comes to rest at a point.
    if (driver.isMoving()) waits = true
    else reveal()
  })
  // Has to come before the driver is made, which may ask for points and sizes from the start.
  measure()
  const driver = (scrolls ? ScrollSnapDriver : PointerDriver)(needs)
  sheet.dataset['driver'] = scrolls ? 'scroll-snap' : 'pointer'
  // An observer also reports once when it begins to watch. With nothing changed, measure() answers
  // false and the driver is left alone.
  const observer = new ResizeObserver(() => {
    if (measure()) driver.relayout(false, keptId())
  })
  for (const el of [sheet, host]) observer.observe(el)

  const snapTo: SheetController['snapTo'] = (value, reason) => {
    const id = findSnapPoint(points, value)?.id
    // A value without a point, or the point it is already heading for, changes nothing.
    if (id !== undefined && id !== driver.target()) driver.snapTo(id, reason)
  }

  return {
    element: sheet,
    parent,
    open(animate) {
      measure()
      // What follows the sheet starts from closed, not from its last extent.
      if (animate) progress.write(CLOSED)
      driver.open(points[0]!.id, animate)
    },
    close: driver.close,
    snapTo,
    // Without a remembered place it goes to the lowest point.
    comeBack: () => snapTo(kept ?? points[0]!.value, 'imperative'),
    nudge: driver.nudge,
    snapPoints: () => points,
    destroy() {
      // Watching stops before the styles are undone, because that changes the sizes and would call
      // on a driver that is gone.
      observer.disconnect()
      rising?.cancel()
      stopFocus()
      stopKeyboard()
      driver.destroy()
      progress.destroy()
      for (const undo of undoStyles) undo()
      delete sheet.dataset['driver']
    },
  }
}
