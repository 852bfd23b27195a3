/** Which model answers next, and how hard it thinks: what the chip says must be what the Engine does. */
import { unlistedModelEntry } from '#renderer/composer/models/platformCatalog.ts'
import type { ThreadModelSettings } from '#renderer/composer/models/useThreadSettings.ts'
import type { PendingModelSelection } from '#renderer/foundation/engine/modelChoice.ts'
import {
  type CatalogModel,
  type EffortLevel,
  isEffortLevel,
  type ModelCatalog,
  modelKey,
  providerKey,
} from '#renderer/foundation/models/records.ts'

interface Route {
  model: string
  kind: string
  routeId: string | null
}

/** What the Engine takes where nothing else was chosen. */
export function defaultRoute(catalog: ModelCatalog): Route | null {
  const { model, providerKind: kind, providerRoute: routeId } = catalog.defaults
  const isConnected = [...catalog.providers, ...catalog.unlisted].some((provider) => provider.kind === kind)
  return model && kind && isConnected ? { model, kind, routeId } : null
}

type ThreadRoute = Partial<Pick<ThreadModelSettings, 'model' | 'provider' | 'providerId'>>

export function threadRoute(catalog: ModelCatalog, { model, provider, providerId = null }: ThreadRoute): Route | null {
  const usual = catalog.defaults
  if (!model) return defaultRoute(catalog)
  if (provider) return { model, kind: provider, routeId: providerId }
  return { model, kind: usual.providerKind ?? 'unknown', routeId: usual.providerRoute }
}

/** `selection`: the way to the model was named exactly, and is no longer there when the catalog doesn't have it. */
export function findModel(
  catalog: ModelCatalog,
  { model, kind, routeId }: Route,
  selection: PendingModelSelection['selection'] = null,
): CatalogModel {
  const owner = providerKey(kind, routeId)
  const isGone = selection !== null || catalog.failed || catalog.inventories.has(owner) || kind === 'unknown'
  return (
    catalog.byKey.get(modelKey(owner, model)) ??
    unlistedModelEntry(model, kind, routeId, [...catalog.providers, ...catalog.unlisted], isGone)
  )
}

/** The first of the words that is a level. A model is told no level that it doesn't know, so then it thinks as it likes. */
export function effectiveEffort({ levels }: CatalogModel, ...words: (string | null | undefined)[]): EffortLevel {
  const level = words.find(isEffortLevel) ?? 'auto'
  return levels.includes(level) ? level : 'auto'
}
