/** The installed plugins. All views of a page share one list, which is read again and again while anybody looks. */
import { useSyncExternalStore } from 'react'
import { createStore } from 'zustand/vanilla'
import { type Clock, systemClock } from '#core/clock.ts'
import type { PluginRecord } from '#core/engine/plugins.ts'
import type { Off } from '#core/signal.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { onPluginsChanged } from './changes.ts'
import { listPlugins } from './requests.ts'

const POLL_MS = 5000

export interface InstalledPlugins {
  /** Null until the first answer. */
  plugins: readonly PluginRecord[] | null
  /** The last reading has failed; the list is that of an earlier one. */
  blocked: boolean
}

export function createPluginsStore(api: EngineHost, clock: Clock = systemClock) {
  const { getState, setState, subscribe } = createStore<InstalledPlugins>(() => ({ plugins: null, blocked: false }))
  let asked = 0
  /** The newest reading whose answer was taken, or is no longer wanted. */
  let taken = 0
  let held = ''
  let watchers = 0
  let stop: Off = () => {}

  async function refresh(): Promise<void> {
    const own = ++asked
    const plugins = await listPlugins(api)
    if (own <= taken) return
    taken = own
    const { blocked } = getState()
    const text = plugins ? JSON.stringify(plugins) : held
    if (blocked === !plugins && text === held) return
    // What is the same stays the very same list, or every row is drawn again.
    setState({ blocked: !plugins, ...(plugins && text !== held && { plugins }) })
    held = text
  }

  function quiet() {
    if (!document.hidden) void refresh()
  }

  function begin(): Off {
    let cancel: Off = () => {}
    const tick = () => {
      cancel = clock.after(POLL_MS, () => {
        quiet()
        tick()
      })
    }
    void refresh()
    tick()
    const off = onPluginsChanged(quiet)
    addEventListener('focus', quiet)
    return () => {
      taken = asked
      cancel()
      off()
      removeEventListener('focus', quiet)
    }
  }

  return {
    getState,
    refresh,
    /** For who doesn't want it to be read again and again. */
    subscribe,
    watch(heard: () => void): Off {
      const off = subscribe(heard)
      if (watchers++ === 0) stop = begin()
      else if (getState().blocked) void refresh()
      return () => {
        off()
        if (--watchers === 0) stop()
      }
    },
  }
}

export type PluginsStore = ReturnType<typeof createPluginsStore>

const stores = new WeakMap<EngineHost, PluginsStore>()

export function pluginsStoreFor(api: EngineHost): PluginsStore {
  const store = stores.get(api) ?? createPluginsStore(api)
  stores.set(api, store)
  return store
}

export function usePlugins(api: EngineHost): InstalledPlugins & Pick<PluginsStore, 'refresh'> {
  const { watch, getState, refresh } = pluginsStoreFor(api)
  return { ...useSyncExternalStore(watch, getState), refresh }
}
