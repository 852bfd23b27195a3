/** Asks the Engine to read providers' lists of models anew; each at most every 15 minutes, unless somebody insists. */
import { type Clock, systemClock } from '#core/clock.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { read } from '#renderer/foundation/wire/fields.ts'
import type { Api } from './pages.ts'
import { type CatalogProvider, ModelRefreshResult } from './records.ts'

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
    clock.now() - (refreshedAt.get(key) ?? Number.NEGATIVE_INFINITY) > MODEL_REFRESH_INTERVAL_MS

  async function refreshProviderModels(
    api: Api,
    providers: readonly CatalogProvider[],
    force = false,
  ): Promise<Refreshed> {
    const own = generation
    const [first, ...others] = force ? providers : providers.filter(isDue)
    if (!first) return { attempted: false, failed: [] }

    const refresh = async (provider: CatalogProvider, withCatalog: boolean) => {
      if (own !== generation) return true
      const done = await askForRefresh(api, provider, withCatalog)
      if (done && own === generation) refreshedAt.set(provider.key, clock.now())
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

async function askForRefresh(api: Api, { kind, routeId }: CatalogProvider, withCatalog: boolean): Promise<boolean> {
  const query = new URLSearchParams()
  if (routeId) query.set('model_provider_id', routeId)
  if (withCatalog) query.set('force_catalog', 'true')
  const path = `/v1/providers/${encodePathSegment(kind)}/models/refresh${query.size ? `?${query}` : ''}`
  const answer = await api.request({ target: 'engine', method: 'POST', path }).catch(() => null)
  const result = answer?.status === 200 ? read(ModelRefreshResult, answer.body) : null
  return result !== null && result.outcome !== 'failed' && result.public_catalog?.outcome !== 'failed'
}

/** Those of this page. */
export const { refreshProviderModels, resetModelRefreshes } = createModelRefreshes(systemClock)
