/*
 * Tells components the reading direction by watching the `dir` attribute of the root element; each
 * change makes React read it again.
 */
import { useSyncExternalStore } from 'react'
import type { Off } from '#core/signal.ts'

export type TextDirection = 'ltr' | 'rtl'

/**
 * Anything but `rtl` counts as `ltr`, also where there is no document.
 */
const read = (): TextDirection => (globalThis.document?.documentElement.dir === 'rtl' ? 'rtl' : 'ltr')

function follow(heard: () => void): Off {
  const observer = new MutationObserver(heard)
  observer.observe(document.documentElement, { attributeFilter: ['dir'] })
  return () => observer.disconnect()
}

/** In which direction the page is read. */
export const useTextDirection = (): TextDirection => useSyncExternalStore(follow, read, read)
