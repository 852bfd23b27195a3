/** The catalog of models that all controls of this page show. */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import type { EngineProvider } from '#core/engine/providers.ts'
import type { HostState } from '#core/records/hostState.ts'
import { followConfig } from '#renderer/foundation/engine/configChanged.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { loadModelCatalog } from '#renderer/foundation/models/catalog.ts'
import { modelKey, providerKey } from '#renderer/foundation/models/records.ts'
import { refreshProviderModels, resetModelRefreshes } from '#renderer/foundation/models/refresh.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { type CatalogState, createCatalogStore, noCatalog } from './createCatalogStore.ts'

const POLL_MS = 30_000

const catalogs = createCatalogStore({
  load: loadModelCatalog,
  refresh: refreshProviderModels,
  forgetRefreshes: resetModelRefreshes,
})

export const ModelCatalogStore = catalogs.store
export const reloadModelCatalog = catalogs.reload

/** All callers name the scope alike: the last one to bind another would empty the catalog of the rest. */
export const catalogScope = ({ workspace, account, engine }: HostState): string =>
  JSON.stringify([workspace, account.person?.id ?? null, engine.source, engine.commit])

let watchers = 0

/**
 * A caller that isn't enabled sees nothing and disturbs nobody. What nobody watches grows old unnoticed, so the catalog is
 * dropped with its last watcher; one that takes over in the same moment keeps it.
 */
function watch(api: EngineHost, scope: string) {
  watchers += 1
  catalogs.bind({ api, scope })
  const { catalog, loading } = ModelCatalogStore.getState().shown
  if (!catalog && !loading) void reloadModelCatalog(api, true)
  const stopFollowing = followConfig(() => void catalogs.configChanged(api))
  return () => {
    stopFollowing()
    watchers -= 1
    queueMicrotask(() => {
      if (watchers === 0) catalogs.bind(null)
    })
  }
}

function keepFresh(api: EngineHost) {
  const ask = (refresh: boolean) => () => {
    if (document.visibilityState === 'visible') void reloadModelCatalog(api, refresh)
  }
  const timer = setInterval(ask(false), POLL_MS)
  const ended = new AbortController()
  addEventListener('focus', ask(true), { signal: ended.signal })
  document.addEventListener('visibilitychange', ask(true), { signal: ended.signal })
  return () => {
    clearInterval(timer)
    ended.abort()
  }
}

/** `poll` is for while the person looks at the list. */
export function useModelCatalog(api: EngineHost, enabled: boolean, poll = false, scope = ''): CatalogState {
  useEffect(() => (enabled ? watch(api, scope) : undefined), [api, enabled, scope])
  useEffect(() => (enabled && poll ? keepFresh(api) : undefined), [api, enabled, poll])
  return useStore(ModelCatalogStore, ({ binding, shown }) =>
    enabled && binding?.api === api && binding.scope === scope ? shown : noCatalog,
  )
}

/** Tells what a provider's model is called, as the picker does. Where that isn't known, its id has to do. */
export function useModelNames(): (provider: EngineProvider | undefined, id: string) => string {
  const api = useHost(({ api }) => api)
  const scope = useHost(({ state }) => catalogScope(state))
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const { catalog } = useModelCatalog(api, isReady, false, scope)
  return (provider, id) => {
    const key = provider && modelKey(providerKey(provider.id, provider.model_provider_id), id)
    return (key && catalog?.byKey.get(key)?.name) || id
  }
}
