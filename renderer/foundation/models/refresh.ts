/** Asks the Engine to read providers' lists of models anew; each at most every 15 minutes, unless somebody insists. */
import { type Clock, systemClock } from '#core/clock.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import type { CatalogProvider } from './records.ts'

const MODEL_REFRESH_INTERVAL_MS = 900_000

export interface Refreshed {
  attempted: boolean
  failed: CatalogProvider[]
}

export function createModelRefreshes(clock: Clock) {
  const refreshedAt = new Map<string, number>()
  /** Goes up when all that was refreshed counts no longer. */
  let generation = 0

  const isDue = ({ key }: CatalogProvider) =>
    clock.elapsed() - (refreshedAt.get(key) ?? Number.NEGATIVE_INFINITY) > MODEL_REFRESH_INTERVAL_MS

  async function refreshProviderModels(
    api: EngineHost,
    providers: readonly CatalogProvider[],
    force = false,
  ): Promise<Refreshed> {
    const own = generation
    const [first, ...others] = force ? providers : providers.filter(isDue)
    if (!first) return { attempted: false, failed: [] }

    const refresh = async (provider: CatalogProvider, withCatalog: boolean) => {
      if (own !== generation) return true
      const done = await askForRefresh(api, provider, withCatalog)
      if (done && own === generation) refreshedAt.set(provider.key, clock.elapsed())
      return done
    }
    // The first one brings the public list along, which the others then use.
    const results = [await refresh(first, force)]
    results.push(...(await Promise.all(others.map((provider) => refresh(provider, false)))))
    return { attempted: true, failed: [first, ...others].filter((_, at) => !results[at]) }
  }

  /** What was refreshed was another configuration. */
  function resetModelRefreshes() {
    generation++
    refreshedAt.clear()
  }

  return { refreshProviderModels, resetModelRefreshes }
}

async function askForRefresh(api: EngineHost, { kind, routeId }: CatalogProvider, withCatalog: boolean) {
  const told = await ask(api, 'POST /v1/providers/{kind}/models/refresh', {
    params: { kind },
    query: { model_provider_id: routeId || null, force_catalog: withCatalog || null },
  })
  if (told.kind !== 'done' || !told.body) return false
  const { outcome, public_catalog: catalog } = told.body
  return typeof outcome === 'string' && outcome !== 'failed' && catalog?.outcome !== 'failed'
}

/** Those of this page. */
export const { refreshProviderModels, resetModelRefreshes } = createModelRefreshes(systemClock)
