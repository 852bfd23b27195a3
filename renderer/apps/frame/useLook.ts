/*
 * Gives a frame the page's look as plain data. A change to the root element's attributes or to the
 * appearance prompts a new reading as JSON text. React renders again only when that text differs,
 * and the parsed result is joined with the locale.
 */
import { useMemo, useSyncExternalStore } from 'react'
import type { PluginLook } from '#core/plugins/messages.ts'
import { subscribeAppearance } from '#renderer/foundation/kept/appearance.ts'
import { APPEARANCE_STYLE_ID } from '#renderer/foundation/page/look/appearance.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'

/**
 * The attributes and the appearance's own text can change separately, so both are watched, and
 * both are let go together.
 */
function follow(heard: () => void) {
  const observer = new MutationObserver(heard)
  observer.observe(document.documentElement, { attributes: true })
  const off = subscribeAppearance(heard)
  return () => {
    observer.disconnect()
    off()
  }
}

/** As a text, which tells whether anything is different. */
function readLook() {
  const { attributes, dataset } = document.documentElement
  const own = [...attributes].filter(({ name }) => name.startsWith('data-') || name === 'dir')
  return JSON.stringify({
    theme: dataset.theme === 'light' ? 'light' : 'dark',
    attributes: Object.fromEntries(own.map(({ name, value }) => [name, value])),
    css: document.getElementById(APPEARANCE_STYLE_ID)?.textContent ?? '',
  })
}

/** How this page looks, for a frame that is to look the same. */
export function useLook(): PluginLook {
  const locale = useLocale()
  const text = useSyncExternalStore(follow, readLook)
  // Without the memo each render would parse a new object, and effects that depend on the look
  // would run each time.
  return useMemo(() => ({ ...JSON.parse(text), locale }), [text, locale])
}
