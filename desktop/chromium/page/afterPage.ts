/** Hears an event after every listener of the page has, and only if none of them took it. */
export function afterPage(type: string, hear: (event: Event) => void) {
  const last = (event: Event) => {
    window.removeEventListener(type, last)
    if (!event.defaultPrevented) hear(event)
  }
  // Added anew for each event, it always stands at the end.
  const first = () => {
    window.removeEventListener(type, last)
    window.addEventListener(type, last)
  }
  window.addEventListener(type, first, { capture: true })
}

const editable = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'

/** The element that an event began at, or one around it; also inside a component with a tree of its own. */
export function around(event: Event, selector: string): Element | null {
  const [target] = event.composedPath()
  return target instanceof Element ? target.closest(selector) : null
}

export const fieldOf = (event: Event) => around(event, editable)
