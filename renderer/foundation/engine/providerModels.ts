/** The models of one provider, and making them the Engine's. */
import type { EngineModel, RouteSelection } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { isRecord } from '#core/records/open.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { rewriteProviderName } from '#renderer/foundation/models/names.ts'
import { fetchModelPages } from '#renderer/foundation/models/pages.ts'
import { isModelUsable, isTextModel } from '#renderer/foundation/models/usable.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type ConfigWriteResult, firstLine } from './config.ts'
import { announceConfigChanged } from './configChanged.ts'
import type { KeyOwner } from './providers.ts'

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
): Promise<{ models: EngineModel[]; reachable: boolean } | null> {
  const reachable = !refresh || (await refreshModels(host, provider, route))
  const list = await fetchModelPages(host, { kind: provider, routeId: route }, filter ? { filter } : {}).catch(
    () => null,
  )
  if (!list) return null
  const models = list.rows.filter(
    (row) => (!row.type || row.type === 'chat') && isTextModel(row.facts?.modalities) && isModelUsable(row),
  )
  return { models, reachable }
}

async function refreshModels(host: EngineHost, provider: string, route?: string | null) {
  const told = await ask(host, 'POST /v1/providers/{kind}/models/refresh', {
    params: { kind: provider },
    query: { model_provider_id: route || null },
  })
  return told.kind === 'done' && told.body !== null && !told.body.error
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
  const levels = model.reasoning_effort_levels
  if (levels.length > 0) return levels.map((level) => level.toLowerCase())
  return model.reasoning_effort === 'unsupported' ? [] : null
}

/** With a `selection`, the model must still be had in that very way. */
export async function switchProvider(
  host: EngineHost,
  { id, model_provider_id: route }: KeyOwner,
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
  const { kind, answer } = await ask(host, 'POST /v1/providers/{kind}/switch', {
    params: { kind: id },
    body: { ...(model && { model }), ...(route && route !== id && { model_provider_id: route }) },
    expectedWorkspace: folder,
  })
  if (kind === 'done') {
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
