/** The models of the providers that somebody has opened. Each list is read once, and again when the person wants it. */
import { useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { EngineModel } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { reloadModelCatalog } from '#renderer/composer/models/catalogStore.ts'
import { loadProviderModels, providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { keyOf } from './providers.ts'

/** By the key of the provider; null while a list is on its way. */
type Lists = ReadonlyMap<string, readonly EngineModel[] | null>

export function useModelLists(api: HostApi, onRefreshed: () => void) {
  const toasts = useToastManager()
  const [lists, setLists] = useState<Lists>(new Map())
  const [refreshing, setRefreshing] = useState<ReadonlySet<string>>(new Set())

  // Builds on the newest map and copies it: two providers read at once keep both results, and
  // React sees a new object and renders.
  const put = (key: string, models: readonly EngineModel[] | null) => setLists((all) => new Map(all).set(key, models))

  const ask = (provider: EngineProvider, refresh: boolean) =>
    loadProviderModels(api, provider.id, refresh, { route: provider.model_provider_id })

  async function read(provider: EngineProvider) {
    const key = keyOf(provider)
    // Besides showing that the list is on its way, this null is what the check after the wait
    // looks for. If a refresh has put a list there by then, the result of this read is dropped.
    put(key, null)
    const list = await ask(provider, false)
    // Unless a newer one has come meanwhile.
    setLists((all) => (all.get(key) === null ? new Map(all).set(key, list?.models ?? []) : all))
  }

  async function refresh(provider: EngineProvider) {
    const key = keyOf(provider)
    setRefreshing((all) => new Set(all).add(key))
    const list = await ask(provider, true)
    setRefreshing((all) => new Set([...all].filter((one) => one !== key)))
    // Without an answer the earlier list stays as it was.
    if (list) put(key, list.models)
    const name = { provider: providerDisplayName(provider) }
    // A list can come although the provider wasn't reached. Then its models are stored above, but
    // the message still says that the refresh failed.
    const title = list?.reachable
      ? translateLive('models.refreshed_count', { ...name, n: list.models.length })
      : translateLive('models.refresh_failed', name)
    toasts.add({ title })
    // This and the reload of the catalog follow a failed refresh too.
    onRefreshed()
    void reloadModelCatalog(api)
  }

  return {
    // Undefined means that nobody has asked for this list yet, unlike null, which means that it is
    // on its way.
    get: (provider: EngineProvider) => lists.get(keyOf(provider)),
    isRefreshing: (provider: EngineProvider) => refreshing.has(keyOf(provider)),
    read: (provider: EngineProvider) => void read(provider),
    refresh: (provider: EngineProvider) => void refresh(provider),
  }
}

export type ModelLists = ReturnType<typeof useModelLists>
