import { type RefObject, useLayoutEffect, useState } from 'react'
import { all } from '#renderer/shell/stores/elements.ts'

const gap = 12

/** How much room a view leaves at its foot for the composer below it, in px. */
export function useComposerClearance(view: RefObject<HTMLElement | null>): number {
  const [inset, setInset] = useState(0)
  useLayoutEffect(() => {
    const container = view.current!.parentElement!
    const sizes = new ResizeObserver(measure)
    const changes = new MutationObserver(measure)
    let watched: HTMLElement | undefined

    function watch(composer: HTMLElement | undefined) {
      watched = composer
      sizes.disconnect()
      changes.disconnect()
      sizes.observe(container)
      changes.observe(container, { childList: true })
      if (!composer) return
      // What stands around the composer moves it without changing its size.
      for (let part = composer; part !== container; part = part.parentElement!) {
        sizes.observe(part)
        changes.observe(part, { attributeFilter: ['data-placed', 'data-covered', 'hidden', 'inert', 'style', 'class'] })
      }
    }
    /** What has closed the way to the whole window, such as a drawer, covers none. */
    const isCovered = (composer: HTMLElement) => container.contains(composer.closest('[inert]'))

    function measure() {
      if (document.hidden) return
      const composer = all('[data-composer]', container).find((one) => one.offsetHeight > 0 && !isCovered(one))
      if (composer !== watched) watch(composer)
      const edge = composer?.getBoundingClientRect().top
      const { bottom } = container.getBoundingClientRect()
      setInset(edge === undefined ? 0 : Math.max(0, bottom - edge + gap))
    }
    watch(undefined)
    measure()
    document.addEventListener('visibilitychange', measure)
    return () => {
      sizes.disconnect()
      changes.disconnect()
      document.removeEventListener('visibilitychange', measure)
    }
  }, [view])
  return inset
}
