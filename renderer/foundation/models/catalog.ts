/** Which providers are connected, and which models each of them has. */
import type { EngineModel } from '#core/engine/models.ts'
import { WholeProviderList } from '#core/engine/providers.ts'
import { type EngineHost, lookAs } from '#renderer/foundation/failure/ask.ts'
import { catalogProviderName, shortenDateSuffixes } from './names.ts'
import { fetchModelPages } from './pages.ts'
import {
  type CatalogModel,
  type CatalogProvider,
  ConfiguredModel,
  effortLevelsOf,
  type ModelCatalog,
  type ModelDefaults,
  type ModelInventory,
  modelKey,
  providerKey,
} from './records.ts'
import { isTextModel, USABLE_CREDENTIAL_STATES } from './usable.ts'

/** Throws 'provider_catalog_unavailable'. With `reuse` the previous catalog will do while the providers are the same. */
export async function loadModelCatalog(
  api: EngineHost,
  previous: ModelCatalog | null = null,
  reuse = false,
): Promise<ModelCatalog> {
  const list = await lookAs(api, WholeProviderList, 'GET /v1/providers')
  if (!list) throw new Error('provider_catalog_unavailable')
  const revision = revisionOf(list)
  // A catalog is reused only if nothing failed in it and no provider gave an inventory.
  // Inventories have a status and a revision of their own, which the list of providers doesn't
  // show, so they are read again each time.
  const isSame = previous?.revision === revision && !previous.failed && !previous.inventories.size
  if (reuse && previous && isSame) return previous

  const { providers, unlisted, missingKey } = sortProviders(list.providers)
  // A list that can't be read becomes null instead of failing the whole catalog. The results keep
  // the order of the providers, which is what lets the loop below find each one by its position.
  const lists = await Promise.all(
    [...providers, ...unlisted].map((provider) => fetchModelPages(api, provider).catch(() => null)),
  )
  const inventories = new Map<string, ModelInventory>()
  const models: CatalogModel[] = []
  let failed = false
  for (const [at, provider] of [...providers, ...unlisted].entries()) {
    const own = lists[at]
    // The providers that promise a list come first, so the position tells the two groups apart.
    const isListed = at < providers.length
    const known = previous?.inventories.get(provider.key)
    // If an inventory was known and none came now, the old one stays, marked as failed. That also
    // holds where a plain list came instead, whose models are then left out.
    const inventory = own?.inventory ?? (known && { ...known, status: 'failed' as const })
    if (inventory) inventories.set(provider.key, inventory)
    // An unlisted provider without a list is no failure, as none was promised; it becomes one only
    // if an inventory was known before.
    failed ||= inventory?.status === 'failed' || (!own && isListed)
    // A plain list counts where one is promised, and where the list wasn't a better one before.
    if (own?.inventory || (own && isListed && !known)) models.push(...modelsOf(provider, own.rows))
  }
  return {
    providers,
    unlisted,
    missingKey,
    models,
    byKey: new Map(models.map((model) => [model.key, model])),
    activeProvider: list.current ? providerKey(list.current, list.current_provider_id) : null,
    defaults: await loadModelDefaults(api),
    publicCatalog: list.public_catalog ?? null,
    failed,
    revision,
    inventories,
  }
}

/** Everything about the providers that could change the catalog. */
const revisionOf = (list: WholeProviderList) =>
  JSON.stringify([
    ...[list.catalog_revision, list.current, list.current_provider_id, list.public_catalog],
    ...list.providers.map((provider) => [
      ...[provider.id, provider.model_provider_id, provider.display_name, provider.credentialState],
      ...[provider.credentialWritable, provider.credentialSource, provider.has_model_catalog, provider.default_model],
    ]),
  ])

/**
 * Puts each provider into one of three groups: usable with a list of models, usable without one,
 * and waiting for a key that can be entered here. Rows that fit none are dropped, as are legacy
 * aliases.
 */
function sortProviders(rows: WholeProviderList['providers']) {
  const [providers, unlisted, missingKey]: CatalogProvider[][] = [[], [], []]
  const known = new Set<string>()
  for (const row of rows) {
    const isUsable = USABLE_CREDENTIAL_STATES.includes(row.credentialState)
    const takesKey = row.credentialState === 'missing' && row.credentialWritable && row.id !== 'openai-codex'
    const key = providerKey(row.id, row.model_provider_id)
    // Of several rows with the same key the first counts. A row that is dropped for another reason
    // doesn't take up the key, so a usable one after it still gets in.
    if (/\(legacy alias\)/i.test(row.display_name ?? '') || !(isUsable || takesKey) || known.has(key)) continue
    known.add(key)
    const group = !isUsable ? missingKey : row.has_model_catalog ? providers : unlisted
    group!.push(toProvider(row, key))
  }
  return { providers: providers!, unlisted: unlisted!, missingKey: missingKey! }
}

const toProvider = (row: WholeProviderList['providers'][number], key: string): CatalogProvider => ({
  key,
  kind: row.id,
  routeId: row.model_provider_id ?? null,
  name: catalogProviderName(row),
  defaultModel: row.default_model || null,
  credentialSource: row.credentialSource ?? null,
  credentialState: row.credentialState ?? null,
})

/** In the provider's own order, each once. */
function modelsOf(provider: CatalogProvider, rows: readonly EngineModel[]): CatalogModel[] {
  const models = new Map<string, CatalogModel>()
  for (const [order, row] of rows.entries()) {
    // The test for text comes before the id is taken, and `order` is the position in the full
    // list. With a painter at 0 and a repeated id at 2, the models kept have the orders 1 and 3.
    if (!models.has(row.id) && isTextModel(row.facts?.modalities))
      models.set(row.id, toCatalogModel(provider, row, order))
  }
  // Done for the list as a whole, because two snapshots of one model must keep the dates that tell
  // them apart.
  return shortenDateSuffixes([...models.values()])
}

function toCatalogModel(provider: CatalogProvider, row: EngineModel, order: number): CatalogModel {
  const { name, effective_context: context, pricing, capabilities, upstream_last_updated: date } = row.facts ?? {}
  // A fallback is the Engine's guess and not a fact about the model, so it counts as unknown; so
  // does a size of zero.
  const tokens = context?.source === 'fallback' ? null : context?.tokens
  // Missing prices become null, while 0 stays a price: 0 for input and nothing for output gives `{
  // input: 0, output: null }`. Without a currency there is no price at all.
  const { currency, input_per_million: input = null, output_per_million: output = null } = pricing ?? {}
  return {
    key: modelKey(provider.key, row.id),
    ...(row.route && { route: row.route }),
    id: row.id,
    name: name?.trim() || row.id,
    provider,
    levels: effortLevelsOf(row.reasoning_effort_levels),
    context: tokens && tokens > 0 ? tokens : null,
    images: row.image_input ? row.image_input === 'supported' : null,
    tools: capabilities?.native_tool_calls === 'supported',
    price: currency && (input !== null || output !== null) ? { currency, input, output } : null,
    date: date ?? null,
    order,
  }
}

/** What a new conversation begins with. What can't be read is null. */
export async function loadModelDefaults(api: EngineHost): Promise<ModelDefaults> {
  // Asked side by side, and each may fail by itself: without the configuration the provider is
  // still known, and the other way round.
  const [configured, list] = await Promise.all([
    lookAs(api, ConfiguredModel, 'GET /v1/config'),
    lookAs(api, WholeProviderList, 'GET /v1/providers'),
  ])
  const kind = list?.current ?? null
  // A provider without a route of its own goes by its kind, as in the keys of the catalog.
  const route = list?.current_provider_id ?? kind
  // The model is dropped only when the Engine says outright that it isn't available; if it says
  // nothing, the name is believed. The effort stays either way.
  return {
    model: configured?.model_available === false ? null : configured?.model || null,
    effort: configured?.reasoning_effort ?? null,
    ...{ providerKind: kind, providerRoute: route, activeKind: kind, activeRoute: route },
  }
}
