/** What happens to the page when one comes to it: a row that the address names is shown and lit, else it begins at its top. */
import { type RefObject, useEffect } from 'react'
import type { Off } from '#core/signal.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { focusableElements } from '#renderer/shell/stores/focus.ts'
import type { SettingsPlace } from './place.ts'
import { keepScroll } from './scrollMemory.ts'

const LIT_MS = 2200

export function useArrival(main: RefObject<HTMLElement | null>, place: SettingsPlace, isSearching: boolean): void {
  useEffect(() => {
    const root = main.current
    if (!root || isSearching) return
    if (place.row) {
      let leave: Off = () => {}
      const stop = whenThere(root, `[data-setting="${CSS.escape(place.row)}"]`, (row) => {
        leave = showRow(root, row)
      })
      return () => {
        stop()
        leave()
      }
    }
    if (HOST_CAN.desktop) {
      root.scrollTop = 0
      return
    }
    const ends = [whenThere(root, 'h1', focusByScript), keepScroll(root)]
    return () => {
      for (const end of ends) end()
    }
  }, [main, place, isSearching])
}

function showRow(root: HTMLElement, row: HTMLElement): Off {
  const center = () => centerInScroller(root, row)
  center()
  // What it is folded into may still be unfolding. Whoever does something meanwhile has seen it.
  const observer = new ResizeObserver(center)
  for (const page of root.children) observer.observe(page)
  const letGo = () => observer.disconnect()
  const ends = ['pointerdown', 'keydown', 'wheel'].map((type) => listen(document, type, letGo, { capture: true }))
  // In the dialog one goes on searching.
  if (!HOST_CAN.desktop) focusByScript(focusableElements(row)[0] ?? row)
  row.dataset.highlighted = 'true'
  const leave = () => {
    clearTimeout(timer)
    letGo()
    for (const end of ends) end()
    delete row.dataset.highlighted
  }
  const timer = setTimeout(leave, LIT_MS)
  return leave
}

function focusByScript(element: HTMLElement) {
  if (element.tabIndex < 0) element.tabIndex = -1
  element.focus({ preventScroll: true })
}

function centerInScroller(scroller: HTMLElement, element: HTMLElement) {
  const { top, height } = element.getBoundingClientRect()
  const above = (scroller.clientHeight - height) / 2
  scroller.scrollTop += top - scroller.getBoundingClientRect().top - above
}

/** At once, or when it is drawn; not any more once the person does something. */
function whenThere(root: HTMLElement, selector: string, then: (element: HTMLElement) => void): Off {
  const look = () => {
    const element = root.querySelector<HTMLElement>(selector)
    if (!element) return
    stop()
    then(element)
  }
  const observer = new MutationObserver(look)
  const ends = ['pointerdown', 'keydown'].map((type) => listen(document, type, () => stop(), { capture: true }))
  const stop = () => {
    observer.disconnect()
    for (const end of ends) end()
  }
  observer.observe(root, { childList: true, subtree: true })
  look()
  return stop
}
