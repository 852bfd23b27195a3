/**
 * The open popups of the page, the last one on top. The stack decides who gets an Escape, which popups a press outside
 * concerns, and what stays usable beneath a dialog. It closes nothing itself: it calls the hooks of the layers.
 */
import { composedAncestors } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup, PopupLayer } from '#renderer/kit/core/types.ts'

interface LayerStack {
  readonly stack: PopupLayer[]
  readonly listening: Map<Document, { layers: number; stop: Cleanup }>
  persistent?: Set<HTMLElement>
  pushed?: number
  escapeAt?: number
  closed?: HTMLElement | null
}

/** One for the page, whoever else may have brought a copy of the kit. */
const stackKey = Symbol.for('ui-sdk.layers@2')
const popupsKey = Symbol.for('ui-sdk.popup-elements@1')
const shared = globalThis as { [stackKey]?: LayerStack; [popupsKey]?: WeakMap<Node, number> }

export const layers = (): LayerStack => (shared[stackKey] ??= { stack: [], listening: new Map() })

export function pushLayer(layer: PopupLayer): Cleanup {
  const all = layers()
  layer.order = all.pushed = (all.pushed ?? 0) + 1
  all.stack.push(layer)
  let there = true
  return () => {
    if (!there) return
    there = false
    all.stack.splice(all.stack.indexOf(layer), 1)
  }
}

/** All layers, those on their way out included. */
export const layerStack = (): readonly PopupLayer[] => layers().stack

export const activeLayers = (): PopupLayer[] => layers().stack.filter((layer) => layer.active())

/** How many layers have been pushed since the page began: whoever remembers it can tell what came later. */
export const pushedLayers = () => layers().pushed ?? 0

export const hasLayerAbove = (order: number) => activeLayers().some((layer) => layer.order > order)

export function layerContaining(node: Node | null | undefined): PopupLayer | undefined {
  const path = [...composedAncestors(node)]
  return activeLayers().findLast((layer) => path.some((step) => layer.contains(step)))
}

/** Whether the node lies in the layer or in one that was opened from it. */
export function layerContains(layer: PopupLayer, node: Node | null, event?: Event): boolean {
  for (const step of composedAncestors(node)) if (layer.contains(step, event)) return true
  return activeLayers().some((child) => child.parent === layer && layerContains(child, node, event))
}

// Escape, and focus from one popup to the next -------------------------------------------------------------------------

export const lastEscapeAt = () => layers().escapeAt ?? Number.NEGATIVE_INFINITY

export function noteEscape(): void {
  layers().escapeAt = performance.now()
}

/** Where a popup that has just closed gives the focus back: whoever opens in the same task takes it over. */
export function rememberClosedTarget(el: HTMLElement | null): void {
  const all = layers()
  all.closed = el
  setTimeout(() => {
    if (all.closed === el) all.closed = null
  })
}

export const recentlyClosedTarget = () => layers().closed ?? null

// The content elements of popups, open or not --------------------------------------------------------------------------

export function registerPopupElement(el: HTMLElement): Cleanup {
  const popups = (shared[popupsKey] ??= new WeakMap())
  popups.set(el, (popups.get(el) ?? 0) + 1)
  let there = true
  return () => {
    if (!there) return
    there = false
    const count = popups.get(el)! - 1
    if (count) popups.set(el, count)
    else popups.delete(el)
  }
}

export function isInPopupElement(node: Node | null): boolean {
  const popups = shared[popupsKey]
  for (let at = node; at; at = at.parentNode ?? (at instanceof ShadowRoot ? at.host : null)) {
    if (popups?.has(at)) return true
  }
  return false
}
