/** The models on which agents may run: listed by their provider just now, reachable, and able to call tools. */
import type { EngineModel } from '#core/engine/models.ts'
import { WholeProviderList } from '#core/engine/providers.ts'
import { type EngineHost, lookAs } from '#renderer/foundation/failure/ask.ts'
import { fetchModelPages } from './pages.ts'
import { isKnownTextModel, isRouteReady, isTextModel, USABLE_CREDENTIAL_STATES } from './usable.ts'

export interface RoutableModelSet {
  binding: string
  routeId: string
  ids: string[]
}

/** Null when the provider's list isn't certain. Throws what `fetchModelPages` throws. */
export async function readRoutableModelSet(
  api: EngineHost,
  kind: string,
  routeId: string,
  workspace?: string | null,
): Promise<RoutableModelSet | null> {
  const { rows, inventory } = await fetchModelPages(api, { kind, routeId }, { workspace, strict: true })
  if (inventory?.status !== 'fresh' || !inventory.discoverySupported) return null
  const binding = rows[0]?.route?.selection.binding_id
  if (!binding || rows.some(({ route }) => route?.selection.binding_id !== binding)) return null
  return { binding, routeId, ids: [...new Set(rows.filter(isRoutable).map(({ id }) => id))] }
}

function isRoutable({ type, route, facts, capabilities }: EngineModel): boolean {
  const modalities = facts?.modalities
  const talks = type ? type === 'chat' : isKnownTextModel(modalities)
  const told = [capabilities?.tools?.supported, facts?.capabilities?.native_tool_calls]
  const usesTools =
    (told.includes(true) || told.includes('supported')) && !told.includes(false) && !told.includes('unsupported')
  return route?.evidence === 'advertised' && isRouteReady(route) && talks && isTextModel(modalities) && usesTools
}

export interface RoutableOptions {
  /** Of every provider, not of the current one alone. */
  all?: boolean
  routeIds?: readonly string[]
  readSet?: typeof readRoutableModelSet
}

/** In the order of the providers. One that can't be read is left out. */
export async function loadRoutableModelSets(
  api: EngineHost,
  workspace?: string | null,
  { all = false, routeIds, readSet = readRoutableModelSet }: RoutableOptions = {},
): Promise<RoutableModelSet[]> {
  const list = await lookAs(api, WholeProviderList, 'GET /v1/providers', { expectedWorkspace: workspace })
  const routes = (list?.providers ?? [])
    .filter((row) => USABLE_CREDENTIAL_STATES.includes(row.credentialState) && row.has_model_catalog !== false)
    .map((row) => ({ kind: row.id, routeId: row.model_provider_id ?? row.id }))
    .filter(({ kind, routeId }) => {
      const isCurrent = kind === list?.current && routeId === (list.current_provider_id ?? list.current)
      return (all || isCurrent) && (!routeIds || routeIds.includes(routeId))
    })
  // A route that two providers claim can't be asked for.
  const clear = routes.filter(({ routeId }) => routes.filter((route) => route.routeId === routeId).length === 1)
  const sets = await Promise.all(
    clear.map(({ kind, routeId }) => readSet(api, kind, routeId, workspace).catch(() => null)),
  )
  return sets.filter((set) => set !== null)
}
