/** The models that can become the default one, provider by provider. */
import { useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { RouteSelection } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import type { ModelPreferences } from '#renderer/composer/models/list/preferences.ts'
import { loadProviderModels } from '#renderer/foundation/engine/providerModels.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { modelKey } from '#renderer/foundation/models/records.ts'
import { keyOf } from './providers.ts'

export interface ChoiceGroup {
  provider: EngineProvider
  /** By their ids. */
  models: ReadonlyMap<string, RouteSelection | null>
}

/** Without what the person has hidden, which may be all that a provider has. */
export const visibleModelChoices = (
  groups: readonly ChoiceGroup[],
  { hiddenProviders, hiddenModels }: Pick<ModelPreferences, 'hiddenProviders' | 'hiddenModels'>,
): ChoiceGroup[] =>
  groups.flatMap(({ provider, models }) => {
    const key = keyOf(provider)
    if (hiddenProviders.has(key)) return []
    // Hidden models are kept by provider and model together, so hiding one here leaves the same id
    // at another provider.
    const shown = [...models].filter(([id]) => !hiddenModels.has(modelKey(key, id)))
    // A provider with nothing left is dropped whole: of models a and b, hiding a leaves a group
    // with b, and hiding both leaves no group.
    return shown.length > 0 ? [{ provider, models: new Map(shown) }] : []
  })

export function useChoices(api: HostApi) {
  const [groups, setGroups] = useState<readonly ChoiceGroup[] | null>(null)
  const [begin] = useState(latest)

  async function load(providers: readonly EngineProvider[]) {
    const isLatest = begin()
    // Null means that the lists are being read, so the earlier groups go at once.
    setGroups(null)
    // The groups appear together, in the order of `providers`, whichever answers first.
    const read = await Promise.all(
      providers.map(async (provider) => {
        const list = await loadProviderModels(api, provider.id, false, { route: provider.model_provider_id })
        // A provider without a list gets an empty map and stays in `groups`; `visibleModelChoices`
        // drops it later. A model without a route is listed too, with null for its selection.
        return { provider, models: new Map(list?.models.map(({ id, route }) => [id, route?.selection ?? null])) }
      }),
    )
    if (isLatest()) setGroups(read)
  }
  return { groups, load: (providers: readonly EngineProvider[]) => void load(providers) }
}
