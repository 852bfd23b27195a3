/** Reads the list of a provider's models, page by page. All pages must be of the same list. */
import type { EngineModel, ModelPage } from '#core/engine/models.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import type { ModelInventory } from './records.ts'

export interface ProviderRoute {
  kind: string
  routeId?: string | null
}

export interface ListOptions {
  /** The folder that the page believes its window shows. */
  workspace?: string | null
  filter?: string
  /** Nobody else's list will do. */
  strict?: boolean
  /** Stands in the path in place of the kind. */
  pathKind?: string
}

export interface ModelList {
  rows: EngineModel[]
  inventory: ModelInventory | null
}

/** What went wrong, for programs. */
export type ModelListProblem =
  | 'model_catalog_unavailable'
  | 'model_catalog_invalid'
  | 'model_provider_changed'
  | 'model_inventory_changed'
  | 'model_inventory_incomplete'
  | 'model_catalog_incomplete'

const problem = (message: ModelListProblem) => new Error(message)

const MODEL_PAGE_SIZE = 250
const MAX_CATALOG_MODELS = 10_000

/** Throws an error whose message is a `ModelListProblem`. */
export async function fetchModelPages(
  api: EngineHost,
  provider: ProviderRoute,
  options: ListOptions = {},
): Promise<ModelList> {
  const rows: EngineModel[] = []
  const cursors = new Set<string>()
  let inventory: ModelInventory | null = null
  let cursor: string | null = null
  do {
    const page: ModelPage = await fetchPage(api, provider, options, cursor)
    const isFirst = !cursors.size
    const found = inventoryOf(page)
    if (!found && inventory) throw problem('model_inventory_incomplete')
    if (!isFirst && found && !isSame(found, inventory)) throw problem('model_inventory_changed')
    inventory = found
    rows.push(...page.models)
    cursor = page.nextCursor || null
    if (cursor === null) break
    if (!page.models.length || cursors.has(cursor)) throw problem('model_catalog_incomplete')
    cursors.add(cursor)
  } while (rows.length < MAX_CATALOG_MODELS)
  if (cursor !== null) throw problem('model_catalog_incomplete')
  return { rows, inventory }
}

async function fetchPage(
  api: EngineHost,
  { kind, routeId }: ProviderRoute,
  { workspace, filter, strict, pathKind = kind }: ListOptions,
  cursor: string | null,
): Promise<ModelPage> {
  const told = await ask(api, 'GET /v1/providers/{kind}/models', {
    params: { kind: pathKind },
    query: { limit: MODEL_PAGE_SIZE, model_provider_id: routeId || null, cursor, filter: filter || null },
    expectedWorkspace: workspace,
  })
  if (told.kind !== 'done') throw problem('model_catalog_unavailable')
  const page = told.body
  if (!page) throw problem('model_catalog_invalid')
  const isOther = page.provider !== kind || (page.model_provider_id ?? page.provider) !== (routeId ?? kind)
  if (strict && isOther) throw problem('model_provider_changed')
  return page
}

/** Null for a plain list. One that says which it is must say it whole, and give each model's route. */
function inventoryOf(page: ModelPage): ModelInventory | null {
  const { inventory_revision: revision, inventory_status: status, binding_id: binding, models } = page
  const { discovery_supported: discoverySupported } = page
  if ([revision, status, binding, discoverySupported].every((field) => field === undefined)) {
    if (models.some(({ route }) => route)) throw problem('model_inventory_incomplete')
    return null
  }
  const isWhole = revision !== undefined && status !== undefined && discoverySupported !== undefined
  if (!isWhole || models.some(({ id, route }) => route?.model !== id)) throw problem('model_inventory_changed')
  return { ...(binding && { binding }), revision, status: status.state, discoverySupported }
}

const isSame = (a: ModelInventory, b: ModelInventory | null) =>
  a.revision === b?.revision &&
  a.binding === b.binding &&
  a.status === b.status &&
  a.discoverySupported === b.discoverySupported
