/** The models of one provider, and making them the Engine's. */
import { z } from '#core/schema.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { rewriteProviderName } from '#renderer/foundation/models/names.ts'
import { fetchModelPages } from '#renderer/foundation/models/pages.ts'
import { ModelFacts, ModelRoute, type RouteSelection } from '#renderer/foundation/models/records.ts'
import { isModelUsable, isTextModel } from '#renderer/foundation/models/usable.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isRecord, lenient, orNull, read, record, someWords, words } from '#renderer/foundation/wire/fields.ts'
import type { ConfigWriteResult } from './config.ts'
import { announceConfigChanged } from './configChanged.ts'
import { type EngineProvider, providerPath } from './providers.ts'
import { askEngine, type EngineHost, firstLine, readAnswer } from './requests.ts'

export const ProviderModel = record(() => ({
  id: someWords,
  route: ModelRoute.optional(),
  reasoning_effort: orNull(words),
  reasoning_effort_levels: orNull(z.array(words)),
  image_input: orNull(words),
  facts: orNull(ModelFacts),
}))
export type ProviderModel = z.infer<typeof ProviderModel>

const Refreshed = record(() => ({ model_count: orNull(z.number()), error: z.unknown().optional() }))

export interface ModelsWanted {
  /** Of several entries of the same kind. */
  route?: string | null
  /** A part of the id or the name. */
  filter?: string
}

/** `refresh` makes the Engine ask the provider first; whether that answered is told beside the models. */
export async function loadProviderModels(
  host: EngineHost,
  provider: string,
  refresh = false,
  { route, filter }: ModelsWanted = {},
): Promise<{ models: ProviderModel[]; reachable: boolean } | null> {
  const reachable = !refresh || (await refreshModels(host, provider, route))
  const list = await fetchModelPages(host, { kind: provider, routeId: route }, filter ? { filter } : {}).catch(
    () => null,
  )
  if (!list) return null
  const fit = list.rows.filter(
    (row) => (!row.type || row.type === 'chat') && isTextModel(row.facts?.modalities) && isModelUsable(row),
  )
  return { models: read(lenient(ProviderModel), fit) ?? [], reachable }
}

async function refreshModels(host: EngineHost, provider: string, route?: string | null) {
  const query = route ? `?model_provider_id=${encodeURIComponent(route)}` : ''
  const path = `${providerPath(provider, 'models/refresh')}${query}`
  const answer = readAnswer(Refreshed, await askEngine(host, { method: 'POST', path }))
  return answer !== null && !answer.error
}

/** How hard a model can think. An empty list: it can't be told. Null: nobody knows. */
export async function modelEffortLevels(
  host: EngineHost,
  provider: string,
  route: string | null,
  modelId: string,
): Promise<string[] | null> {
  const list = await loadProviderModels(host, provider, false, { route, filter: modelId })
  const model = list?.models.find(({ id }) => id.toLowerCase() === modelId.toLowerCase())
  if (!model) return null
  const levels = model.reasoning_effort_levels ?? []
  if (levels.length > 0) return levels.map((level) => level.toLowerCase())
  return model.reasoning_effort === 'unsupported' ? [] : null
}

/** With a `selection`, the model must still be had in that very way. */
export async function switchProvider(
  host: EngineHost,
  { id, model_provider_id: route }: EngineProvider,
  model?: string | null,
  selection?: RouteSelection | null,
  folder?: string | null,
): Promise<ConfigWriteResult> {
  if (model && selection) {
    const list = await loadProviderModels(host, id, false, { route, filter: model })
    const now = list?.models.find((one) => one.id === model)?.route?.selection
    if (now?.route_id !== selection.route_id || now.binding_id !== selection.binding_id) {
      return { kind: 'unchanged', message: translate('model.selection_changed') }
    }
  }
  const answer = await askEngine(host, {
    method: 'POST',
    path: providerPath(id, 'switch'),
    body: { ...(model && { model }), ...(route && route !== id && { model_provider_id: route }) },
    ...(folder !== undefined && { expectedWorkspace: folder }),
  })
  if (answer && isDone(answer)) {
    announceConfigChanged()
    return { kind: 'applied' }
  }
  const reason = answer && answer.status < 502 ? refusalText(answer.body) : null
  return reason === null ? { kind: 'unconfirmed' } : { kind: 'unchanged', message: firstLine(reason) }
}

function refusalText(body: unknown): string | null {
  const error = isRecord(body) ? body.error : null
  const text = isRecord(error) ? error.message : error
  return typeof text === 'string' ? text : null
}

/** As the person knows it, without what the Engine notes behind the name. */
export function providerDisplayName({ id, display_name }: Pick<EngineProvider, 'id' | 'display_name'>): string {
  const name = display_name.replace(/\s*\((?:unavailable|legacy alias)\)\s*$/i, '').trim()
  return rewriteProviderName(id, name) || id
}
