/** Hears presses, Escape and the window's blur for all open popups of a document. */
import { eventTarget, isComposing, isOnScrollbar, listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup, PopupLayer } from '#renderer/kit/core/types.ts'
import { activeLayers, lastEscapeAt, layerContains, layerStack, layers, noteEscape } from './layers.ts'
import { isInPersistentElement } from './persistent.ts'

interface Point {
  x: number
  y: number
}

interface Press {
  target: Node | null
  point: Point
}

const pressOf = (event: MouseEvent): Press => ({
  target: eventTarget(event),
  point: { x: event.clientX, y: event.clientY },
})

/** The layers that a press dismisses, the topmost first, and whether it ends there. */
export function dismissedBy({ target, point }: Press, event: Event): { dismissed: PopupLayer[]; consumed: boolean } {
  const dismissed: PopupLayer[] = []
  let consumed = false
  if (isInPersistentElement(target)) return { dismissed, consumed }
  for (const layer of layerStack().toReversed()) {
    if (layer.active()) {
      if (layerContains(layer, target, event)) break
      dismissed.push(layer)
      consumed ||= layer.modal
      if (layer.shield) break
    } else if (layer.exiting()) {
      if (layerContains(layer, target, event)) break
      if (!layer.modal) continue
      consumed ||= layer.overBackdrop(point.x, point.y)
      break
    }
  }
  return { dismissed, consumed }
}

/** Each layer asks for it; together they are heard for once in a document. */
export function watchDismissals(doc: Document): Cleanup {
  const { listening } = layers()
  let entry = listening.get(doc)
  if (!entry) listening.set(doc, (entry = { layers: 0, stop: listenIn(doc) }))
  entry.layers++
  let there = true
  return () => {
    if (!there) return
    there = false
    if (--entry.layers) return
    listening.delete(doc)
    entry.stop()
  }
}

function listenIn(doc: Document): Cleanup {
  const view = doc.defaultView ?? window
  /** The click that belongs to a press which went no further. */
  let swallowsClick = false
  let touched: Press | null = null
  /** A press that dismisses only when it is released outside too. */
  let held: (Press & { layer: PopupLayer }) | null = null

  const swallow = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
  }

  function pointerdown(event: PointerEvent) {
    swallowsClick = false
    const press = pressOf(event)
    // A finger may be about to scroll: its click tells.
    touched = event.pointerType === 'touch' ? press : null
    held = null
    if (touched || isOnScrollbar(event, press.target)) return
    const { dismissed, consumed } = dismissedBy(press, event)
    const [top] = dismissed
    const waits = top?.outsidePress === 'click'
    if (waits && event.button !== 0) return
    if (consumed) {
      event.preventDefault()
      // Only the main button makes a click: the next one would be somebody's Enter.
      swallowsClick = event.button === 0
    }
    if (waits) held = { ...press, layer: top }
    else for (const layer of dismissed) layer.onOutsidePress(event)
  }

  function pointerup(event: PointerEvent) {
    const press = held
    held = null
    if (!press?.layer.active() || layerContains(press.layer, eventTarget(event), event)) return
    for (const layer of dismissedBy(press, event).dismissed) layer.onOutsidePress(event)
  }

  /** It became a scroll or a drag: neither release nor click will follow. */
  function pointercancel() {
    touched = null
    held = null
  }

  function click(event: MouseEvent) {
    if (swallowsClick) {
      swallowsClick = false
      swallow(event)
      return
    }
    const press = touched
    touched = null
    if (!press || Math.hypot(event.clientX - press.point.x, event.clientY - press.point.y) > 10) return
    const { dismissed, consumed } = dismissedBy(press, event)
    for (const layer of dismissed) layer.onOutsidePress(event)
    if (consumed) swallow(event)
  }

  function keydown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return
    const top = activeLayers().findLast((layer) => layer.el.ownerDocument === doc)
    if (!top?.onEscape) return
    noteEscape()
    top.onEscape(event)
  }

  function blur(event: Event) {
    if (event.target === view) for (const layer of activeLayers().toReversed()) layer.onBlur?.(event)
  }

  const stopClick = listen(view, 'click', click, true)
  const stops = [
    listen(view, 'pointerdown', pointerdown, true),
    listen(view, 'pointerup', pointerup, true),
    listen(view, 'pointercancel', pointercancel, true),
    listen(doc, 'keydown', keydown),
    listen(view, 'blur', blur),
  ]
  return () => {
    for (const stop of stops) stop()
    if (!swallowsClick) {
      stopClick()
      return
    }
    // The popup is gone, but its click is still to come.
    const stopWaiting = [listen(view, 'pointerdown', finish, true), listen(view, 'click', finish, true)]
    function finish() {
      stopClick()
      for (const stop of stopWaiting) stop()
    }
  }
}

interface CloseWatcher extends EventTarget {
  destroy(): void
}

/** The system's back gesture, where it has one. Some keyboards send it together with Escape. */
export function watchBackGesture(onBack: (event: Event) => void): Cleanup | undefined {
  const Watcher = (globalThis as { CloseWatcher?: new () => CloseWatcher }).CloseWatcher
  if (!Watcher || !navigator.userAgent.includes('Android')) return undefined
  try {
    const watcher = new Watcher()
    watcher.addEventListener('close', (event) => {
      if (performance.now() - lastEscapeAt() >= 100) onBack(event)
    })
    return () => watcher.destroy()
  } catch {
    return undefined
  }
}
