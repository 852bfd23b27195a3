/** What the Engine tells of providers and their models, and what the catalog makes of it. */
import { z } from '#core/schema.ts'
import { orNull, record, someWords, words, wordsOrNone } from '#renderer/foundation/wire/fields.ts'

const flagOrNone = z.boolean().nullish()

/** How the public list of models is doing, from which the Engine takes names, prices and abilities. */
export const PublicCatalogStatus = record(() => ({
  freshness: z.enum(['bundled', 'live', 'stale', 'failed']),
  fetched_at: z.number().min(0).max(8_640_000_000_000).nullish(),
  outcome: z.enum(['updated', 'cached', 'failed']),
  error: wordsOrNone,
}))
export type PublicCatalogStatus = z.infer<typeof PublicCatalogStatus>

const ProviderRow = record(() => ({
  /** The kind of provider. Several routes can be of one kind. */
  id: someWords,
  model_provider_id: wordsOrNone,
  display_name: wordsOrNone,
  default_model: wordsOrNone,
  has_model_catalog: flagOrNone,
  credentialState: wordsOrNone,
  credentialWritable: orNull(z.boolean()),
  credentialSource: orNull(words),
}))
export type ProviderRow = z.infer<typeof ProviderRow>

/** A wrong provider fails the list: a catalog without it would look whole. */
export const EngineProviderList = record(() => ({
  current: wordsOrNone,
  current_provider_id: wordsOrNone,
  providers: z.array(ProviderRow),
  public_catalog: orNull(PublicCatalogStatus),
  catalog_revision: orNull(words),
}))
export type EngineProviderList = z.infer<typeof EngineProviderList>

/** Names a route exactly. Whoever chooses it sends this back as it came. */
export const RouteSelection = record(() => ({ route_id: someWords, binding_id: someWords }))
export type RouteSelection = z.infer<typeof RouteSelection>

/** How a provider serves a model, and how the Engine knows. */
export const ModelRoute = record(() => ({
  selection: RouteSelection,
  model: someWords,
  evidence: z.enum(['advertised', 'configured_unverified', 'metadata_only', 'absent']),
  readiness: z.union([
    words,
    record(() => ({ saved_last_check_failed: record(() => ({ category: words, message: words })) })),
  ]),
}))
export type ModelRoute = z.infer<typeof ModelRoute>

const amount = orNull(z.number())
const listOfWords = orNull(z.array(words))

export const ModelFacts = record(() => ({
  name: orNull(words),
  upstream_last_updated: orNull(z.string().regex(/^\d{4}-\d{2}-\d{2}/)),
  effective_context: orNull(record(() => ({ tokens: amount, source: orNull(words) }))),
  capabilities: orNull(record(() => ({ native_tool_calls: orNull(words) }))),
  pricing: orNull(record(() => ({ currency: orNull(words), input_per_million: amount, output_per_million: amount }))),
  modalities: orNull(record(() => ({ input: listOfWords, output: listOfWords }))),
}))
export type ModelFacts = z.infer<typeof ModelFacts>

export const EngineModelRow = record(() => ({
  id: someWords,
  /** 'chat', of those that talk. */
  type: orNull(words),
  capabilities: orNull(record(() => ({ tools: record(() => ({ supported: flagOrNone })).nullish() }))),
  route: ModelRoute.optional(),
  image_input: wordsOrNone,
  reasoning_effort_levels: z.array(words).catch([]),
  facts: orNull(ModelFacts),
}))
export type EngineModelRow = z.infer<typeof EngineModelRow>

const InventoryState = z.enum(['fresh', 'stale', 'failed', 'unknown'])

export const EngineModelPage = record(() => ({
  provider: words.optional(),
  model_provider_id: wordsOrNone,
  models: z.array(EngineModelRow),
  nextCursor: wordsOrNone,
  inventory_revision: someWords.optional(),
  binding_id: someWords.optional(),
  inventory_status: record(() => ({ state: InventoryState })).optional(),
  discovery_supported: z.boolean().optional(),
}))
export type EngineModelPage = z.infer<typeof EngineModelPage>

export const ModelRefreshResult = record(() => ({ outcome: words, public_catalog: orNull(PublicCatalogStatus) }))

/** As much of the Engine's configuration as says what a new conversation begins with. */
export const ConfiguredModel = record(() => ({
  model: wordsOrNone,
  model_available: flagOrNone,
  reasoning_effort: wordsOrNone,
}))

/** Which list of models a route has; the same on all pages of it. */
export interface ModelInventory {
  binding?: string
  revision: string
  status: z.infer<typeof InventoryState>
  discoverySupported: boolean
}

export interface CatalogProvider {
  key: string
  kind: string
  routeId: string | null
  name: string
  defaultModel: string | null
  credentialSource: string | null
  credentialState: string | null
}

export interface CatalogModel {
  key: string
  route?: ModelRoute
  id: string
  name: string
  /** The date that was taken off the name: "2026-01-31". */
  snapshot?: string
  provider: CatalogProvider
  levels: EffortLevel[]
  /** In tokens. */
  context: number | null
  /** Whether it reads pictures; null when nobody says. */
  images: boolean | null
  tools: boolean
  /** For a million tokens. */
  price: { currency: string; input: number | null; output: number | null } | null
  date: string | null
  /** Its place in the provider's own list. */
  order: number
  unavailable?: boolean
}

export interface ModelCatalog {
  providers: CatalogProvider[]
  /** They may have models, but no list that the Engine vouches for. */
  unlisted: CatalogProvider[]
  /** A key can be entered for them. */
  missingKey: CatalogProvider[]
  /** Provider by provider. */
  models: CatalogModel[]
  byKey: ReadonlyMap<string, CatalogModel>
  /** The key of the Engine's current provider. */
  activeProvider: string | null
  defaults: ModelDefaults
  publicCatalog: PublicCatalogStatus | null
  /** A list that should be there couldn't be read. */
  failed: boolean
  /** The same for the same providers. */
  revision: string
  inventories: ReadonlyMap<string, ModelInventory>
}

export interface ModelDefaults {
  model: string | null
  effort: string | null
  providerKind: string | null
  providerRoute: string | null
  activeKind: string | null
  activeRoute: string | null
}

export const EFFORT_LEVELS = ['auto', 'off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'ultra', 'max'] as const
export type EffortLevel = (typeof EFFORT_LEVELS)[number]

export const isEffortLevel = (value: unknown): value is EffortLevel => EFFORT_LEVELS.includes(value as EffortLevel)

/** Those of the words that are levels, from the least to the most. */
export function effortLevelsOf(words: readonly string[]): EffortLevel[] {
  const known = new Set(words.map((word) => word.toLowerCase()))
  return EFFORT_LEVELS.filter((level) => known.has(level))
}

export const providerKey = (kind: string, routeId: string | null | undefined) => `${kind} ${routeId ?? kind}`
export const modelKey = (providerKey: string, modelId: string) => `${providerKey} ${modelId}`
