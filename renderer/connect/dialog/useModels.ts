/*
 * Reads a provider's models together with which one is in use and which one is recommended, and
 * puts them in order for display. useModels runs readModels on mount, on a change of api or
 * provider, and on reload, and lets only the newest read set its state. listedModels then filters
 * and sorts that result without changing it.
 */
import { useCallback, useEffect, useState } from 'react'
import type { EngineModel } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { compactSearchText } from '#renderer/foundation/engine/names.ts'
import { loadProviderModels, providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { loadProviders } from '#renderer/foundation/engine/providers.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { aggregatorModelOrder } from '#renderer/foundation/models/order.ts'

export interface OwnModels {
  models: readonly EngineModel[]
  /** What the Engine works with now, if it is one of these. */
  current: string | null
  /** What the provider recommends. That may be known only since it has a key. */
  recommended: string | null
}

async function readModels(api: EngineHost, provider: EngineProvider): Promise<OwnModels | null> {
  const { id, model_provider_id: route } = provider
  const read = (refresh: boolean) => loadProviderModels(api, id, refresh, { route })
  // An empty list is asked for once more with refresh. A null list isn't, and ends as null below.
  // A list that is still empty but reachable counts as read, not as failed.
  let list = await read(false)
  if (list?.models.length === 0) list = await read(true)
  if (!list?.reachable) return null
  const [config, known] = await Promise.all([look(api, 'GET /v1/config'), loadProviders(api)])
  // The configured provider may be given by its id or by its route id, so either match counts.
  // Without a match `current` is null, even if another provider uses a model of the same name.
  const isOurs = config?.provider === id || config?.provider === routeIdOf(provider)
  // Both id and route must match, as entries may share an id. If none is found, the provider
  // passed in still supplies the default.
  const now = known?.providers.find((one) => one.id === id && routeIdOf(one) === routeIdOf(provider)) ?? provider
  return {
    models: list.models,
    current: (isOurs && config?.model) || null,
    recommended: now.default_model ?? null,
  }
}

/** Null while they are read, 'failed' when they can't be. `reload` reads them anew. */
export function useModels(api: EngineHost, provider: EngineProvider) {
  const [found, setFound] = useState<OwnModels | 'failed' | null>(null)
  // `latest` is passed as the initializer, so one counterpart serves all renders and a new read
  // can outdate the one before.
  const [begin] = useState(latest)
  const reload = useCallback(async () => {
    const isLatest = begin()
    setFound(null)
    const read = await readModels(api, provider)
    if (isLatest()) setFound(read ?? 'failed')
  }, [api, provider, begin])
  useEffect(() => {
    void reload()
    // Beginning again without reading outdates a read under way, so it sets nothing after
    // unmounting or a change of provider.
    return () => void begin()
  }, [reload, begin])
  return { found, reload: () => void reload() }
}

/** The current one first, then what the provider recommends, then what works well. */
export function listedModels(
  { models, current, recommended }: OwnModels,
  provider: EngineProvider,
  search: string,
): EngineModel[] {
  const wanted = compactSearchText(search)
  const name = providerDisplayName(provider)
  // With current 'a' and recommended 'b', 'a' ranks 0, 'b' 1 and the rest 2. Equal ranks subtract
  // to 0, which lets aggregatorModelOrder decide.
  const rank = ({ id }: EngineModel) => (id === current ? 0 : id === recommended ? 1 : 2)
  return models
    .filter(({ id, facts }) => compactSearchText([name, facts?.name, id].join(' ')).includes(wanted))
    .toSorted(
      (a, b) => rank(a) - rank(b) || aggregatorModelOrder(provider.id, a.id) - aggregatorModelOrder(provider.id, b.id),
    )
}
