/** Closed panels whose words the browser's search still finds, and opens. */
import { listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

const UNTIL_FOUND = 'until-found'

/** The value of `hidden`; none for what is shown. */
export const hiddenAttr = (shown: boolean, findable: boolean): string | null =>
  shown ? null : findable ? UNTIL_FOUND : ''

export interface FindableHooks {
  shown(): boolean
  findable(): boolean
  /** The search has found something inside. */
  reveal(event: Event): void
}

/**
 * Keeps `hidden` right. React knows it only as on or off, and doesn't write it when a panel closes and opens between two
 * renders. `check` is for changes that the element doesn't tell.
 */
export function bindFindablePresence(
  el: HTMLElement,
  { shown, findable, reveal }: FindableHooks,
): Cleanup & { check(): void } {
  const check = () => {
    const wanted = hiddenAttr(shown(), findable())
    if (wanted === el.getAttribute('hidden')) return
    if (wanted === null) el.removeAttribute('hidden')
    else el.setAttribute('hidden', wanted)
  }
  const observer = new MutationObserver(check)
  observer.observe(el, { attributeFilter: ['hidden'] })
  const stop = listen(el, 'beforematch', reveal)
  check()
  return Object.assign(
    () => {
      observer.disconnect()
      stop()
    },
    { check },
  )
}
