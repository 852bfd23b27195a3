/** Keeps pages where they are: what a browser would open elsewhere or in their place, an application doesn't. */
import { afterPage, around, fieldOf } from './afterPage.ts'

/**
 * Leaving a main page needs the host's word, but for its own way to another of its documents. The browser then asks a
 * question that the shell answers before a person can read it.
 */
export function guardPage(origin: string, refused: (url: string) => void) {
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
    // Whoever objects further on would make of this way a wish to close the window.
    else event.stopImmediatePropagation()
  })
  /** The host is about to take the page elsewhere, or has found that it stays. */
  return (leaving: boolean) => {
    allowed = leaving
  }
}

/** For every frame: links to windows of the browser's own, and files dropped where nobody takes them. */
export function guardFrame(refused: (url: string) => void) {
  for (const type of ['click', 'auxclick']) {
    afterPage(type, (event) => {
      const { ctrlKey, metaKey, shiftKey, button } = event as MouseEvent
      const link = around(event, 'a[href], area[href]')
      if (!link || !(ctrlKey || metaKey || shiftKey || button === 1)) return
      event.preventDefault()
      refused((link as HTMLAnchorElement).href)
    })
  }
  for (const type of ['dragover', 'drop']) {
    afterPage(type, (event) => {
      const { dataTransfer } = event as DragEvent
      if (fieldOf(event) && !dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      if (dataTransfer) dataTransfer.dropEffect = 'none'
    })
  }
}
