/** What only a page knows: whether it may be left, when the person last pressed something, where a menu was asked for. */

/**
 * Keeps the page in its window. Leaving needs the host's word, but for the page's own way to another of its documents;
 * the browser then asks a question that the shell answers before a person can read it.
 */
export function watchLeaving(origin: string, refused: (url: string) => void) {
  let allowed = false
  navigation.addEventListener('navigate', (event) => {
    // A download leaves the page where it is; the shell refuses it elsewhere.
    if (event.downloadRequest !== null) return
    const { url, sameDocument } = event.destination
    if (!url.startsWith(`${origin}/`)) {
      event.preventDefault()
      refused(url)
    } else if (!sameDocument) {
      allowed = true
      // If the way is stopped after all, this document still stands and is guarded again.
      setTimeout(() => {
        allowed = false
      })
    }
  })
  window.addEventListener('beforeunload', (event) => {
    if (!allowed) event.preventDefault()
  })
  return {
    /** The host is about to take the page elsewhere, or has found that it stays. */
    allow(leaving: boolean) {
      allowed = leaving
    },
  }
}

const editable = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'

export function watchPerson(title: string, tell: (what: string, ...values: unknown[]) => void) {
  let press = Number.NEGATIVE_INFINITY
  for (const type of ['pointerdown', 'keydown']) {
    window.addEventListener(
      type,
      (event) => {
        if (event.isTrusted) press = performance.now()
      },
      { capture: true, passive: true },
    )
  }

  // The browser's own menu has nothing for an application. Who shows one prevents this.
  afterPage('contextmenu', (event) => {
    event.preventDefault()
    const { clientX, clientY } = event as MouseEvent
    const field = fieldOf(event)
    tell('context', { x: clientX, y: clientY, editable: !!field, selection: selectedText(field) })
  })
  // What is dropped where nobody takes it would be opened in place of the page.
  for (const type of ['dragover', 'drop']) {
    afterPage(type, (event) => {
      const { dataTransfer } = event as DragEvent
      if (fieldOf(event) && !dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      if (dataTransfer) dataTransfer.dropEffect = 'none'
    })
  }

  const dark = matchMedia('(prefers-color-scheme: dark)')
  dark.addEventListener('change', () => tell('dark', dark.matches))
  tell('dark', dark.matches)
  addEventListener('DOMContentLoaded', () => {
    if (!document.title) document.title = title
  })

  return { sincePress: () => performance.now() - press }
}

/** The field that an event happened in, also inside a component with a tree of its own. */
function fieldOf(event: Event): Element | null {
  const [target] = event.composedPath()
  return target instanceof Element ? target.closest(editable) : null
}

function selectedText(field: Element | null): string {
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    // Fields without text (a checkbox) have no selection and say so by throwing or by null.
    return field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
  }
  return getSelection()?.toString() ?? ''
}

/** A link pressed with Ctrl, Shift or the middle button would open in a window of the browser's own. */
export function keepLinksHere(refused: (url: string) => void) {
  for (const type of ['click', 'auxclick']) {
    afterPage(type, (event) => {
      const { ctrlKey, metaKey, shiftKey, button } = event as MouseEvent
      const link = (event.composedPath()[0] as Element).closest?.('a[href], area[href]')
      if (!link || !(ctrlKey || metaKey || shiftKey || button === 1)) return
      event.preventDefault()
      refused((link as HTMLAnchorElement).href)
    })
  }
}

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
