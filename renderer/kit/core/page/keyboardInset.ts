/**
 * How much of the window an on-screen keyboard covers, as `--keyboard-inset` on an element, so that what lies at the
 * bottom can rise above it.
 */
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { listen } from './dom.ts'

interface Snapshot {
  layoutHeight: number
  height: number
  offsetTop: number
  scale: number
}

const baseScales = new WeakMap<Window, number>()
const measured = new WeakMap<VisualViewport, Snapshot>()
const followers = new WeakMap<VisualViewport, { updates: Set<() => void>; stop: Cleanup }>()

function measure(view: Window, { height, offsetTop, scale }: VisualViewport): Snapshot {
  return { layoutHeight: view.innerHeight, height, offsetTop, scale }
}

/** As it was last. Measuring anew would lay out the page, and does so only once the window has changed. */
function lastMeasured(view: Window, viewport: VisualViewport): Snapshot {
  const known = measured.get(viewport)
  if (known) return known
  const snapshot = measure(view, viewport)
  measured.set(viewport, snapshot)
  const change = new AbortController()
  const forget = () => {
    measured.delete(viewport)
    change.abort()
  }
  for (const type of ['resize', 'scroll']) viewport.addEventListener(type, forget, { signal: change.signal })
  return snapshot
}

/** For a tracker that starts soon, and finds the page in the middle of a change. */
export function snapshotViewport(view: Window): void {
  if (view.visualViewport) lastMeasured(view, view.visualViewport)
}

function insetOf(view: Window, { layoutHeight, height, offsetTop, scale }: Snapshot): number {
  if (Math.abs(height - layoutHeight) <= 1) baseScales.set(view, scale)
  // Zoomed in with two fingers, the window shows less of the page without a keyboard.
  if (scale > (baseScales.get(view) ?? 1) + 0.01) return 0
  return Math.round(Math.max(0, layoutHeight - offsetTop - height))
}

/** `before` and `after` enclose each change but the first, for whoever must keep a place while things move. */
export function trackKeyboardInset(
  el: HTMLElement,
  { before, after }: { before?(): void; after?(): void } = {},
): Cleanup {
  const view = el.ownerDocument.defaultView
  const viewport = view?.visualViewport
  if (!view || !viewport) return () => {}
  let shown: number | null = null

  const show = (snapshot: Snapshot) => {
    const inset = insetOf(view, snapshot)
    const moves = shown !== null && shown !== inset
    if (moves) before?.()
    el.style.setProperty('--keyboard-inset', `${inset}px`)
    el.style.setProperty('--visual-viewport-height', `${Math.round(snapshot.height)}px`)
    el.toggleAttribute('data-keyboard', inset > 0)
    shown = inset
    if (moves) after?.()
  }
  const update = () => show(measure(view, viewport))

  show(lastMeasured(view, viewport))
  const leave = follow(viewport, update)
  return () => {
    leave()
    el.style.removeProperty('--keyboard-inset')
    el.style.removeProperty('--visual-viewport-height')
    el.removeAttribute('data-keyboard')
  }
}

/** One pair of listeners serves everybody. */
function follow(viewport: VisualViewport, update: () => void): Cleanup {
  let entry = followers.get(viewport)
  if (!entry) {
    const updates = new Set<() => void>()
    const updateAll = () => {
      for (const each of updates) each()
    }
    const stops = [listen(viewport, 'resize', updateAll), listen(viewport, 'scroll', updateAll)]
    followers.set(viewport, (entry = { updates, stop: () => stops.forEach((stop) => void stop()) }))
  }
  const { updates, stop } = entry
  updates.add(update)
  return () => {
    updates.delete(update)
    if (updates.size || followers.get(viewport) !== entry) return
    followers.delete(viewport)
    stop()
  }
}
