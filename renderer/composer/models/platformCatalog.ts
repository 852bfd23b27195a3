/** The account's providers in the shape of the Engine's catalog, so that one picker shows both. */
import {
  type CatalogModel,
  type CatalogProvider,
  type ModelCatalog,
  modelKey,
  providerKey,
} from '#renderer/foundation/models/records.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  type CloudRoute,
  capabilityFlag,
  entryOf,
  isUsableProvider,
  offeredModels,
  type PlatformModelProvider,
  platformEffortLevels,
  platformModelCapabilities,
} from './platformProviders.ts'

/**
 * Without `missingKey`, `viewPicker` takes an empty list and so offers no provider that lacks a
 * key.
 */
export type PlatformCatalog = Omit<ModelCatalog, 'missingKey'>

const isAuto = (id: string) => id.toLowerCase() === 'auto'

/**
 * Listed and unlisted providers are both built here, so the same kind and route give the same key,
 * and `unlistedModelEntry` can find the listed one by it.
 */
const providerEntry = (kind: string, routeId: string | null, name: string): CatalogProvider => ({
  key: providerKey(kind, routeId),
  kind,
  routeId,
  name,
  defaultModel: null,
  credentialSource: null,
  credentialState: null,
})

/** What the platform doesn't say of a model is taken from the same one in the Engine's catalog. */
export function catalogFromPlatformProviders(
  rows: readonly PlatformModelProvider[],
  defaultRoute: CloudRoute | null,
  failed: boolean,
  engineCatalog: Pick<ModelCatalog, 'byKey'> | null,
): PlatformCatalog {
  // Maps keep the order of insertion, so the lists and the revision below follow the order of
  // `rows`.
  const providers = new Map<string, CatalogProvider>()
  const byKey = new Map<string, CatalogModel>()
  for (const row of rows.filter(isUsableProvider)) {
    const entry = providerEntry(row.id, row.modelProviderId ?? null, row.label || row.id)
    // The first row with a key wins. A later one is skipped with all its models.
    if (providers.has(entry.key)) continue
    const provider = { ...entry, defaultModel: row.defaultModel || null }
    providers.set(provider.key, provider)
    for (const [order, id] of offeredModels(row).entries()) {
      // The Engine's catalog uses the same keys, which is how the same model is found there.
      const key = modelKey(provider.key, id)
      if (byKey.has(key)) continue
      byKey.set(key, { key, id, provider, order, ...factsOf(row, id, engineCatalog?.byKey.get(key)) })
    }
  }
  // A route without its own id takes the kind for it: `own` alone gives kind `own` and route
  // `own`. Without a default route both are null, and so is `activeProvider`.
  const kind = defaultRoute?.model_provider ?? null
  const route = defaultRoute?.model_provider_id ?? kind
  return {
    providers: [...providers.values()],
    unlisted: [],
    models: [...byKey.values()],
    byKey,
    activeProvider: kind && providerKey(kind, route),
    defaults: {
      model: defaultRoute?.model ?? null,
      effort: null,
      providerKind: kind,
      providerRoute: route,
      activeKind: kind,
      activeRoute: route,
    },
    publicCatalog: null,
    failed,
    revision: JSON.stringify([...providers.keys()]),
    inventories: new Map(),
  }
}

/**
 * The platform's word on the model comes first, then the row's, then the Engine's. Price and date
 * come from the Engine alone.
 */
function factsOf(row: PlatformModelProvider, id: string, twin: CatalogModel | undefined) {
  const own = platformModelCapabilities(row, id) ?? {}
  // `??` stops at `false`, so a plain no from the platform isn't overruled by a yes from the row
  // or the Engine.
  const images = own.images ?? own.imageInput ?? own.image_input ?? row.images ?? row.image_input
  // Tools that nobody speaks of count as false, whereas unknown images stay null.
  const tools = own.tools ?? own.toolUse
  return {
    name: entryOf(row.modelLabels, id)?.trim() || own.name?.trim() || twin?.name || id,
    levels: platformEffortLevels(row, own) ?? twin?.levels ?? [],
    images: images === undefined ? (twin?.images ?? null) : capabilityFlag(images),
    tools: tools === undefined ? (twin?.tools ?? false) : capabilityFlag(tools) === true,
    context: own.context ?? twin?.context ?? null,
    price: twin?.price ?? null,
    date: twin?.date ?? null,
  }
}

/** Null when it isn't known: then images aren't refused. */
export function modelImageSupport(
  catalog: Pick<ModelCatalog, 'byKey'> | null,
  model: Pick<CatalogModel, 'id' | 'key'> | null | undefined,
): boolean | null {
  if (!model) return null
  // `auto`, in any letter case, gives false before the catalog is asked. A model the catalog
  // doesn't list gives null.
  return isAuto(model.id) ? false : (catalog?.byKey.get(model.key)?.images ?? null)
}

/** Stands for a model that is in use and in no list. */
export function unlistedModelEntry(
  id: string,
  kind: string,
  routeId: string | null,
  providers: readonly CatalogProvider[],
  unavailable = false,
): CatalogModel {
  // Used as it is only when no listed provider has its key; otherwise the listed one stands in the
  // entry, with its proper name. The model's key is the same either way.
  const unknown = providerEntry(kind, routeId, routeId ?? kind)
  return {
    key: modelKey(unknown.key, id),
    id,
    name: isAuto(id) ? translate('model.auto') : id,
    provider: providers.find(({ key }) => key === unknown.key) ?? unknown,
    levels: [],
    context: null,
    images: null,
    tools: false,
    price: null,
    date: null,
    order: 0,
    unavailable,
  }
}
