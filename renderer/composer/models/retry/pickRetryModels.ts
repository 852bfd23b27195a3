import type { CatalogModel, ModelCatalog } from '#renderer/foundation/models/records.ts'
import { isModelUsable } from '#renderer/foundation/models/usable.ts'
import type { ModelPreferences } from '#renderer/composer/models/list/preferences.ts'

interface Current {
  /** Its id. */
  model: string | null
  /** The key of its provider. */
  provider: string | null
}

const MOST = 8

/** Other models that a person may want an answer from: their own favourites first, then some of each provider. */
export function pickRetryModels(
  { models, providers }: Pick<ModelCatalog, 'models' | 'providers'>,
  { pinnedOrder, hiddenModels, hiddenProviders }: ModelPreferences,
  recents: readonly string[],
  current: Current,
): CatalogModel[] {
  const usable = models.filter(
    (model) => isModelUsable(model) && !hiddenModels.has(model.key) && !hiddenProviders.has(model.provider.key),
  )
  const own = [...pinnedOrder, ...recents].flatMap((key) => usable.find((model) => model.key === key) ?? [])
  const some = providers.flatMap(({ key }) =>
    usable.filter((model) => model.provider.key === key && !own.includes(model)).slice(0, 2),
  )
  const isCurrent = ({ id, provider }: CatalogModel) =>
    id === current.model && (current.provider === null || provider.key === current.provider)
  return [...new Set([...own, ...some, ...usable])].filter((model) => !isCurrent(model)).slice(0, MOST)
}
