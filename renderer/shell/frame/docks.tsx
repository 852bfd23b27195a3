/**
 * A side panel is drawn into an element of its own, which moves between the row, a drawer and a hidden parking place.
 * What is in it lives on meanwhile: terminals, frames, open menus, the focus, and how far things are scrolled.
 */
import { type ReactNode, useCallback } from 'react'
import { all, focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'

export interface DockHost {
  /** What the panel is drawn into. */
  readonly element: HTMLElement
  /** Refs for the places that it can be in. */
  dock(place: HTMLElement): () => void
  parking(place: HTMLElement | null): void
}

/** A plain move takes the element out of the page first: frames load anew, popups close, the focus is gone. */
function move(element: HTMLElement, place: HTMLElement & { moveBefore?(node: Node, before: null): void }) {
  if (place.moveBefore && element.isConnected && place.isConnected) place.moveBefore(element, null)
  else place.append(element)
}

export function createDockHost(className = ''): DockHost {
  const element = Object.assign(document.createElement('div'), { className })
  let parked: HTMLElement | null = null
  let left: { scrolled: (readonly [HTMLElement, number, number])[]; focused: HTMLElement | null } | null = null

  function note() {
    const scrolled = all('*', element).filter(({ scrollTop, scrollLeft }) => scrollTop || scrollLeft)
    const focused = focusedElement()
    left = {
      scrolled: scrolled.map((one) => [one, one.scrollLeft, one.scrollTop] as const),
      focused: element.contains(focused) ? focused : null,
    }
  }

  function restore() {
    for (const [one, x, y] of left?.scrolled ?? []) one.scrollTo({ left: x, top: y, behavior: 'instant' })
    if (left?.focused && element.contains(left.focused) && !focusedElement()) giveFocus(left.focused)
    left = null
  }

  return {
    element,
    parking(place) {
      parked = place
    },
    dock(place) {
      move(element, place)
      // The place has its size by then.
      const frame = requestAnimationFrame(restore)
      return () => {
        cancelAnimationFrame(frame)
        if (element.parentNode !== place) return
        // What was never put back is still what counts.
        if (!left) note()
        if (parked) move(element, parked)
        // A frame would go on taking the keys where nobody sees it.
        const focused = focusedElement()
        if (focused instanceof HTMLIFrameElement && element.contains(focused)) focused.blur()
      }
    },
  }
}

export function Dock({ host, className }: { host: DockHost; className?: string }): ReactNode {
  const adopt = useCallback((place: HTMLDivElement) => host.dock(place), [host])
  return <div data-dock="" className={className} ref={adopt} />
}
