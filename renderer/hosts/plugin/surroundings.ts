/** What the page tells a plugin: where it is shown, how things look there, and what it has kept. */
import type { PluginFrameContext, PluginLook, PluginSettingsSnapshot } from '#core/plugins/messages.ts'
import { createSignal, type Off } from '#core/signal.ts'

type Hear = (...values: unknown[]) => void

export type Surroundings = ReturnType<typeof createSurroundings>

/**
 * The setters replace whole values and then tell of them: `subscribe` and `onSettings` hear
 * through signals, `on` through events by name. Until the first call of each, the defaults below
 * are what a reader gets.
 */
export function createSurroundings() {
  const events = new Map<string, Set<Hear>>()
  const changed = createSignal()
  let context: PluginFrameContext = { connected: true, workspace: { path: null, name: null }, conversation: null }
  let look: PluginLook = { theme: 'dark', locale: 'en', attributes: {}, css: '' }
  let settings: PluginSettingsSnapshot | null = null
  const settingsChanged = createSignal<[PluginSettingsSnapshot]>()

  /** A listener that throws doesn't keep the others from hearing. */
  function emit(name: string, ...values: unknown[]): void {
    // This goes through a copy, so a listener that leaves or joins meanwhile doesn't change who
    // hears this round.
    for (const hear of [...(events.get(name) ?? [])]) {
      try {
        hear(...values)
      } catch (error) {
        console.error(error)
      }
    }
  }

  function off(name: string, hear: Hear): void {
    const heard = events.get(name)
    // A name goes with its last listener, so the map doesn't fill up with empty sets.
    if (heard?.delete(hear) && heard.size === 0) events.delete(name)
  }

  return {
    context: () => context,
    /** Hears of every change of the context. */
    subscribe: changed.on,
    look: () => look,
    /** Null when the plugin may keep nothing. */
    settings: () => settings,
    onSettings: settingsChanged.on,

    setContext(next: PluginFrameContext): void {
      const before = context
      // It is replaced before anyone hears, so a listener that asks for the context gets the new
      // one.
      context = next
      changed.tell()
      // Only another id counts as another conversation. New contents under the same id reach those
      // who subscribed, but emit no event.
      if (before.conversation?.id !== next.conversation?.id) {
        for (const name of ['conversation', 'session']) emit(`${name}:changed`, next.conversation)
      }
      if (before.workspace.path !== next.workspace.path) emit('workspace:changed', next.workspace)
      if (before.connected !== next.connected) emit('connection:changed', next.connected)
    },
    setLook(next: PluginLook): void {
      const before = look
      look = next
      // A change of the language or the styles alone emits nothing.
      if (before.theme !== next.theme) emit('theme:changed', next.theme)
    },
    setSettings(next: PluginSettingsSnapshot | null): void {
      settings = next
      // Null is kept for `settings` to answer, but listeners aren't told of it.
      if (next) settingsChanged.tell(next)
    },

    emit,
    off,
    on(name: string, hear: Hear): Off {
      // A set holds a listener once, so adding it twice under one name means one call, and one
      // `off` ends both.
      events.set(name, (events.get(name) ?? new Set()).add(hear))
      return () => off(name, hear)
    },
  }
}
