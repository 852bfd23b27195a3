/** The providers and models of the person's account, for conversations that don't run on this computer. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { z } from '#core/schema.ts'
import { type EffortLevel, effortLevelsOf } from '#renderer/foundation/models/records.ts'
import { read, record, someWords, words, wordsOrNone } from '#core/records/open.ts'

/** The model of a conversation in the cloud, and who serves it. */
export interface CloudRoute {
  model: string
  model_provider: string
  model_provider_id?: string
  reasoning_effort?: EffortLevel
}

const flag = z.boolean().optional()
/**
 * A yes or no may come as a boolean or as a word. The schema lets any word through; capabilityFlag
 * later takes "supported" as yes, "unsupported" as no and other words as neither.
 */
const flagOrWord = z.union([z.boolean(), words]).optional()
const levels = z.array(words).optional()

const Capabilities = record(() => ({
  name: words.optional(),
  images: flag,
  imageInput: flagOrWord,
  image_input: words.optional(),
  levels,
  reasoningEffortLevels: levels,
  reasoning_effort_levels: levels,
  context: z.number().optional(),
  tools: flag,
  toolUse: flagOrWord,
  reasoningEffort: flagOrWord,
}))
export type PlatformCapabilities = z.infer<typeof Capabilities>

const ByModel = z.record(words, Capabilities)
/**
 * One of the two shapes that a row's capabilities may have: a fallback with a map beside it. The
 * other is ByModel, the bare map. The schema's union names this one first, and
 * platformModelCapabilities tests for it first too.
 */
const WithDefault = record(() => ({ default: Capabilities, models: ByModel }))

export const PlatformModelProvider = record(() => ({
  id: someWords,
  label: words.optional(),
  modelProviderId: wordsOrNone,
  models: z.array(someWords).optional(),
  defaultModel: wordsOrNone,
  retired: flag,
  credentialKind: wordsOrNone,
  images: flag,
  image_input: words.optional(),
  reasoningEffortLevels: levels,
  reasoning_effort_levels: levels,
  modelLabels: z.record(words, words).optional(),
  modelCapabilities: ByModel.optional(),
  capabilities: z.union([WithDefault, ByModel]).optional(),
}))
export type PlatformModelProvider = z.infer<typeof PlatformModelProvider>

const Providers = record(() => ({
  providers: z.array(PlatformModelProvider),
  runtimeProviders: z.array(PlatformModelProvider).optional(),
}))

const Me = record(() => ({
  user: record(() => ({
    modelKeys: z
      .record(
        words,
        record(() => ({ configured: flag })),
      )
      .nullish(),
    preferences: record(() => ({
      defaultModelProvider: wordsOrNone,
      runtime: record(() => ({ defaultModel: wordsOrNone })).nullish(),
    })).nullish(),
  })),
}))

export interface PlatformModelProviders {
  /** Those that can answer now, then those that still need a key. */
  rows: PlatformModelProvider[]
  /**
   * Null when no provider is ready and the preferred one isn't among those that need a key.
   */
  defaultRoute: CloudRoute | null
  /**
   * True when either request gave nothing to read. Rows may still be filled then: with the list
   * but without the account, no key counts as configured, yet the runtime providers stay ready.
   */
  failed: boolean
}

/**
 * An empty list counts like a missing one: models [] with defaultModel "a" gives ["a"], and with
 * neither the result is [], which makes the provider unusable.
 */
export const offeredModels = ({ models, defaultModel }: PlatformModelProvider): string[] =>
  models?.length ? models : defaultModel ? [defaultModel] : []

export const isUsableProvider = (row: PlatformModelProvider): boolean => !row.retired && offeredModels(row).length > 0

/** Rejects only when the host does. */
export async function loadPlatformModelProviders(
  api: Pick<HostApi, 'request'>,
  accountId: string,
  incarnation?: string | null,
): Promise<PlatformModelProviders> {
  // A status other than 200 becomes null instead of an error, so that one failed answer doesn't
  // cost the other. A rejected request isn't caught here and passes through Promise.all to the
  // caller.
  async function get<Schema extends z.ZodType>(path: string, schema: Schema) {
    // A null, missing or empty incarnation adds no field at all.
    const account = { accountId, ...(incarnation && { accountIncarnation: incarnation }) }
    const { status, body } = await api.request({ target: 'platform', method: 'GET', path, ...account })
    return status === 200 ? read(schema, body) : null
  }
  const [list, me] = await Promise.all([get('/api/model-providers', Providers), get('/api/me', Me)])
  const { modelKeys, preferences } = me?.user ?? {}
  // Without an account answer modelKeys is undefined, and every provider counts as lacking a key.
  const hasKey = ({ id }: PlatformModelProvider) => modelKeys?.[id]?.configured === true
  const all = list?.providers ?? []

  // The order matters, since ready[0] is the fallback for the default route: providers with a
  // configured key come before the runtime ones, which are taken without a check for a key.
  const ready = [...all.filter(hasKey), ...(list?.runtimeProviders ?? [])].filter(isUsableProvider)
  // A provider without a key whose credentialKind isn't "api_key" lands in neither list and so
  // isn't shown.
  const needKey = all.filter((row) => row.credentialKind === 'api_key' && !hasKey(row)).filter(isUsableProvider)
  const isPreferred = ({ id }: PlatformModelProvider) => id === preferences?.defaultModelProvider
  // A ready provider beats a preferred one that lacks its key: with a and b ready and c preferred
  // but without a key, a is taken. With nothing ready, c is taken, so the route can name a
  // provider that can't answer yet.
  const provider = ready.find(isPreferred) ?? ready[0] ?? needKey.find(isPreferred)
  return {
    rows: [...ready, ...needKey],
    defaultRoute: provider ? routeTo(provider, preferences?.runtime?.defaultModel) : null,
    failed: !list || !me,
  }
}

function routeTo(provider: PlatformModelProvider, preferred: string | null | undefined): CloudRoute | null {
  const models = offeredModels(provider)
  // A wish counts only if this provider offers it. With models x and y, preferred z and
  // defaultModel y, the result is y; without a defaultModel it is x, the first offered.
  const model = [preferred, provider.defaultModel].find((id) => id && models.includes(id)) ?? models[0]
  if (!model) return null
  const { id, modelProviderId } = provider
  return { model, model_provider: id, ...(modelProviderId && { model_provider_id: modelProviderId }) }
}

/** A model may be called anything, "constructor" too. */
export const entryOf = <Value>(map: Readonly<Record<string, Value>> | undefined, model: string): Value | undefined =>
  map && Object.hasOwn(map, model) ? map[model] : undefined

/**
 * Looks from the most specific to the least: the row's modelCapabilities, then the model's entry
 * in capabilities, then the default there, if that shape has one. The first hit is taken whole;
 * entries aren't merged.
 */
export function platformModelCapabilities(row: PlatformModelProvider, model: string): PlatformCapabilities | undefined {
  const named = entryOf(row.modelCapabilities, model)
  if (named) return named
  // The type of the union doesn't tell which shape matched, so the value is read again. If this
  // gives nothing, what is left is the bare map or undefined, which is what the cast below relies
  // on.
  const withDefault = read(WithDefault, row.capabilities)
  if (withDefault) return entryOf(withDefault.models, model) ?? withDefault.default
  return entryOf(row.capabilities as z.infer<typeof ByModel> | undefined, model)
}

/** Null for what says neither yes nor no. */
export function capabilityFlag(value: unknown): boolean | null {
  if (value === true || value === 'supported') return true
  return value === false || value === 'unsupported' ? false : null
}

/** Null when nobody says. */
export function platformEffortLevels(row: PlatformModelProvider, own: PlatformCapabilities = {}): EffortLevel[] | null {
  // An empty list means that no level can be chosen, while null below means that nothing was said.
  // A stated value that isn't a clear yes, such as false or an unknown word, ends here; a missing
  // one goes on to the lists.
  if (own.reasoningEffort !== undefined && capabilityFlag(own.reasoningEffort) !== true) return []
  // The model's own lists come before those of its provider. An empty list is an answer too, as ??
  // passes over null and undefined only.
  const given =
    own.levels ??
    own.reasoning_effort_levels ??
    own.reasoningEffortLevels ??
    row.reasoning_effort_levels ??
    row.reasoningEffortLevels
  return given ? effortLevelsOf(given) : null
}

/** What is left of a remembered route: all of it, all but its effort, or nothing. */
export function validatePlatformRoute(
  route: CloudRoute | null | undefined,
  rows: readonly PlatformModelProvider[],
): CloudRoute | null {
  if (!route?.model || !route.model_provider) return null
  const { model, model_provider: kind, model_provider_id: routeId, reasoning_effort: effort } = route
  // Either side may leave out the longer id, and the provider's id stands in for it: a row "a"
  // without modelProviderId matches a route to "a" with model_provider_id "a" or with none.
  const row = rows.find(
    (row) =>
      !row.retired &&
      row.id === kind &&
      (row.modelProviderId ?? row.id) === (routeId ?? kind) &&
      offeredModels(row).includes(model),
  )
  if (!row) return null
  if (!effort) return route
  // The effort "auto" is dropped even if listed, and so is any effort when the levels are unknown,
  // since null?.includes gives undefined.
  const isOffered =
    effort !== 'auto' && platformEffortLevels(row, platformModelCapabilities(row, model))?.includes(effort)
  return isOffered ? route : { model, model_provider: kind, ...(routeId && { model_provider_id: routeId }) }
}
