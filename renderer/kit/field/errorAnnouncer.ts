/**
 * Speaks an error that appears while one writes. One that a submission brings up stays silent: the focus goes to its
 * control, whose description tells it.
 */
import { announce } from '#renderer/kit/core/page/announce.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

export function createErrorAnnouncer() {
  let cancelQuiet: Cleanup | undefined

  return {
    /** What comes until the end of this task is known already. */
    openQuietWindow(): Cleanup {
      cancelQuiet?.()
      const cancel = afterTask(() => (cancelQuiet = undefined))
      cancelQuiet = cancel
      return cancel
    },

    bind(el: HTMLElement): Cleanup {
      const read = () => (el.textContent ?? '').replace(/\s+/g, ' ').trim()
      const cameQuietly = Boolean(cancelQuiet)
      let seen: string | undefined
      const speak = () => {
        const text = read()
        if (text && text !== seen) announce(text, { doc: el.ownerDocument })
        seen = text
      }
      const observer = new MutationObserver(() => seen !== undefined && speak())
      observer.observe(el, { subtree: true, childList: true, characterData: true })
      const cancel = afterTask(() => {
        if (cameQuietly || cancelQuiet) seen = read()
        else speak()
      })
      return () => {
        cancel()
        observer.disconnect()
      }
    },
  }
}
