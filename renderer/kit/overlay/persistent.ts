/** What stays usable above everything: toasts. */
import { composedAncestors, listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { activeLayers, layers } from './layers.ts'
import { keepingFocus, showAgain } from './topLayer.ts'

/**
 * A fresh array in the order of adding, so the set may change while a caller walks it. Elements
 * out of the document are skipped but stay registered.
 */
export const persistentElements = () => [...(layers().persistent ?? [])].filter((el) => el.isConnected)

export function addPersistentElement(el: HTMLElement): Cleanup {
  const persistent = (layers().persistent ??= new Set())
  persistent.add(el)
  const releases = activeLayers().map((layer) => layer.keep?.(el))
  releases.push(restackOnToggle(el.ownerDocument))
  return () => {
    persistent.delete(el)
    // `splice` empties the list, so a second call releases nothing again and the count in
    // `restacking` cannot drop twice for one element.
    for (const release of releases.splice(0)) release?.()
  }
}

export function isInPersistentElement(node: Node | null): boolean {
  const persistent = layers().persistent
  if (!persistent?.size) return false
  for (const step of composedAncestors(node)) for (const el of persistent) if (el.contains(step)) return true
  return false
}

const restacking = new Map<Document, { count: number; stop: Cleanup }>()

/** In the top layer the last one shown lies on top: whoever must stay there is shown again after each popup. */
function restackOnToggle(doc: Document): Cleanup {
  let entry = restacking.get(doc)
  if (!entry) {
    // `toggle` does not bubble, so the document hears it only in the capture phase.
    const stop = listen(doc, 'toggle', (event) => raise(event as ToggleEvent, doc), true)
    restacking.set(doc, (entry = { count: 0, stop }))
  }
  entry.count++
  return () => {
    if (--entry.count) return
    restacking.delete(doc)
    entry.stop()
  }
}

function raise({ newState, target }: ToggleEvent, doc: Document) {
  // Showing a persistent element again fires `toggle` for it too; without this test each raise
  // would set off the next.
  if (newState !== 'open' || isInPersistentElement(target as Node)) return
  keepingFocus(doc, () => {
    for (const el of persistentElements()) if (el.matches(':popover-open')) showAgain(el)
  })
}
