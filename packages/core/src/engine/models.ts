/** The models of a provider: what they can, what they cost, and the way to each. */
import { anything, flagOrNone, orNull, record, someWords, words, wordsOrNone, wordsOrNull } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'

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

const numberOrNull = late(() => orNull(z.number()))
const listOfWords = late(() => orNull(z.array(words)))

export const ModelFacts = record(() => ({
  name: wordsOrNull,
  upstream_last_updated: orNull(z.string().regex(/^\d{4}-\d{2}-\d{2}/)),
  effective_context: orNull(record(() => ({ tokens: numberOrNull, source: wordsOrNull }))),
  capabilities: orNull(record(() => ({ native_tool_calls: wordsOrNull }))),
  pricing: orNull(
    record(() => ({ currency: wordsOrNull, input_per_million: numberOrNull, output_per_million: numberOrNull })),
  ),
  modalities: orNull(record(() => ({ input: listOfWords, output: listOfWords }))),
}))
export type ModelFacts = z.infer<typeof ModelFacts>

export const EngineModel = record(() => ({
  id: someWords,
  /** 'chat', of those that talk. */
  type: wordsOrNull,
  capabilities: orNull(record(() => ({ tools: record(() => ({ supported: flagOrNone })).nullish() }))),
  route: ModelRoute.optional(),
  image_input: wordsOrNone,
  /** 'unsupported', if it can't be told how hard to think. */
  reasoning_effort: wordsOrNull,
  reasoning_effort_levels: z.array(words).default([]).catch([]),
  facts: orNull(ModelFacts),
}))
export type EngineModel = z.infer<typeof EngineModel>

/** A wrong model fails the page: a list without it would look whole. */
export const ModelPage = record(() => ({
  provider: words.optional(),
  model_provider_id: wordsOrNone,
  models: z.array(EngineModel),
  nextCursor: wordsOrNone,
  inventory_revision: someWords.optional(),
  binding_id: someWords.optional(),
  inventory_status: record(() => ({ state: z.enum(['fresh', 'stale', 'failed', 'unknown']) })).optional(),
  discovery_supported: z.boolean().optional(),
}))
export type ModelPage = z.infer<typeof ModelPage>

/** How the public list of models is doing, from which the Engine takes names, prices and abilities. */
export const PublicCatalogStatus = record(() => ({
  freshness: z.enum(['bundled', 'live', 'stale', 'failed']),
  fetched_at: z.number().min(0).max(8_640_000_000_000).nullish(),
  outcome: z.enum(['updated', 'cached', 'failed']),
  error: wordsOrNone,
}))
export type PublicCatalogStatus = z.infer<typeof PublicCatalogStatus>

/** How reading a provider's list anew has ended. */
export const ModelRefresh = record(() => ({
  outcome: wordsOrNull,
  model_count: anything,
  error: anything,
  public_catalog: orNull(PublicCatalogStatus),
}))
