/** The colours of the application in a plugin's frame, and those that the plugin puts in their place. */
import type { PluginLook } from '#core/plugins/messages.ts'
import type { Off } from '#core/signal.ts'

export type Tokens = Readonly<Record<string, { light: string; dark: string }>>

/**
 * An empty text passes here; applyTokens then skips it, and what an earlier source gave stays.
 */
const isValue = (value: unknown) => typeof value === 'string' && value.length <= 512

/**
 * Both colours are required, so a token has a value whichever theme comes next.
 */
function checkToken([name, value]: [string, Partial<Tokens[string]> | null]) {
  if (!name.startsWith('--') || name.length > 128) throw new Error(`the plugin named an invalid theme token ${name}`)
  if (!isValue(value?.light) || !isValue(value?.dark)) throw new Error(`the plugin gave an invalid theme token ${name}`)
}

export function createTheme() {
  const root = document.documentElement
  /** By who has set them; the later ones win. */
  const sources = new Map<string, Tokens>()
  const chosen = document.head.appendChild(document.createElement('style'))
  // The names set by the last round, kept so that the next can take them off again.
  let applied: string[] = []
  let theme: PluginLook['theme'] = 'dark'
  let attributes: string[] = []

  function applyTokens() {
    // Everything goes first. A token whose source has left would otherwise stay on the root.
    for (const name of applied) root.style.removeProperty(name)
    const all = [...sources.values()].flatMap((tokens) => Object.entries(tokens))
    // Sources are written in the map's order, so where two name the same token the last written
    // stays.
    for (const [name, value] of all) if (value[theme]) root.style.setProperty(name, value[theme])
    applied = all.map(([name]) => name)
  }

  return {
    apply(look: PluginLook): void {
      // The theme has to be set before applyTokens runs, which picks the light or dark value by
      // it.
      theme = look.theme
      for (const name of attributes) root.removeAttribute(name)
      for (const [name, value] of Object.entries(look.attributes)) root.setAttribute(name, value)
      attributes = Object.keys(look.attributes)
      root.style.colorScheme = theme
      root.lang = look.locale
      chosen.textContent = look.css
      applyTokens()
    },
    /** All of them or none. */
    overrideTokens(source: string, tokens: Tokens): Off {
      if (typeof source !== 'string' || source.length > 256) throw new Error('the plugin named an invalid theme source')
      // Each call makes a new object, by which its `Off` can later tell whether these tokens are
      // still the ones in place.
      const own = { ...tokens }
      // All are checked before the map changes, so one bad token throws and leaves the earlier
      // ones in force.
      for (const entry of Object.entries(own)) checkToken(entry)
      sources.set(source, own)
      applyTokens()
      return () => {
        // After a newer call for the same source, the older `Off` does nothing and can't remove
        // the newer tokens.
        if (sources.get(source) !== own) return
        sources.delete(source)
        applyTokens()
      }
    },
  }
}
