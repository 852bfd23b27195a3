/** What the catalog makes of the Engine's providers and their models. */
import type { ModelPage, ModelRoute, PublicCatalogStatus } from '#core/engine/models.ts'
import { flagOrNone, record, wordsOrNone } from '#core/records/open.ts'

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
  status: NonNullable<ModelPage['inventory_status']>['state']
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
