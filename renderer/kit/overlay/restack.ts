import { activeElementDeep, listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { isInPersistentElement, persistentElements } from './layers.ts'

const restacking = new Map<Document, { count: number; stop: Cleanup }>()

/** In the top layer the last one shown lies on top: whoever must stay there is shown again after each popup. */
export function restackPersistentOnToggle(doc: Document): Cleanup {
  let entry = restacking.get(doc)
  if (!entry) {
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
  if (newState !== 'open' || isInPersistentElement(target as Node)) return
  keepingFocus(doc, () => {
    for (const el of persistentElements()) if (el.matches(':popover-open')) showAgain(el)
  })
}

/** Takes a popover to the top of the top layer. */
export function showAgain(el: HTMLElement): void {
  try {
    el.hidePopover()
    el.showPopover()
  } catch {
    // It can't be shown just now; whoever shows it next puts it on top anyway.
  }
}

/** Hiding a popover takes the focus from what is in it. */
export function keepingFocus(doc: Document, move: () => void): void {
  const focused = activeElementDeep(doc)
  move()
  if (focused instanceof HTMLElement && activeElementDeep(doc) !== focused) focused.focus({ preventScroll: true })
}
