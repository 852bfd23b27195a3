/**
 * Which models of a provider workers may run on. The Engine keeps it, with a revision; for one that can't, this computer's
 * pages do.
 */
import type { EngineModel } from '#core/engine/models.ts'
import { mostPoolModels, PoolModelId, WorkerModelPool } from '#core/engine/workerPools.ts'
import { parseJson, read } from '#core/records/open.ts'
import { createSignal } from '#core/signal.ts'
import { late, z } from '#core/schema.ts'
import { ask, type EngineHost, type Told } from '#renderer/foundation/failure/ask.ts'
import { codeOf } from '#renderer/foundation/failure/failure.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { isPrefSaved, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { fetchModelPages } from '#renderer/foundation/models/pages.ts'
import { loadRoutableModelSets, type RoutableModelSet } from '#renderer/foundation/models/routable.ts'
import { readFleetCapabilities } from './capabilities.ts'

type Folder = string | null | undefined

/** No choice means all of them. */
export const FleetModelSelection = late(() =>
  z.union([
    z.object({ mode: z.enum(['all', 'none']) }),
    z.object({ mode: z.literal('selected'), ids: z.array(z.string()) }),
  ]),
)
export type FleetModelSelection = z.infer<typeof FleetModelSelection>

export function applyFleetModelSelection(ids: readonly string[], selection: FleetModelSelection | null): string[] {
  if (selection?.mode === 'none') return []
  return selection?.mode === 'selected' ? ids.filter((id) => selection.ids.includes(id)) : [...ids]
}

/** After each change, wherever it is kept. */
export const fleetModelsChanged = createSignal()

// What there is to choose from -------------------------------------------------------------------------------------------

export async function probeWorkerPoolSupport(api: EngineHost, workspace: string | null) {
  const can = workspace === null ? null : await readFleetCapabilities(api, workspace)
  if (!can) return 'unavailable'
  return can.sharedPool ? 'engine' : 'legacy'
}

const ready: readonly unknown[] = [
  'ready',
  'saved_unchecked',
  'connection_checked_model_unchecked',
  'local_unchecked',
  'no_auth_unchecked',
  'imported_token_unchecked',
]

/** For an Engine with pools. Null when the provider's list isn't certain; throws what `fetchModelPages` throws. */
export async function loadFleetModelCandidates(
  api: EngineHost,
  kind: string,
  routeId: string,
  workspace: Folder,
): Promise<RoutableModelSet | null> {
  const { rows, inventory } = await fetchModelPages(
    api,
    { kind, routeId },
    { workspace: workspace ?? null, strict: true, pathKind: routeId },
  )
  const binding = inventory?.binding ?? rows[0]?.route?.selection.binding_id
  if (!inventory || !binding || rows.some(({ route }) => route && route.selection.binding_id !== binding)) return null
  const isListed = ({ route }: EngineModel) =>
    (route?.evidence === 'advertised' && inventory.status === 'fresh') ||
    (route?.evidence === 'configured_unverified' && !inventory.discoverySupported)
  const ids = rows
    .filter((row) => isListed(row) && ready.includes(row.route?.readiness))
    .filter(({ type, capabilities }) => type === 'chat' && capabilities?.tools?.supported === true)
    .flatMap(({ id }) => (PoolModelId.safeParse(id).success ? id : []))
  return { binding, routeId, ids: [...new Set(ids)] }
}

interface ModelRoutesOptions {
  /** Of every provider, not of the current one alone. */
  all: boolean
  /** As the Engine keeps them. */
  isPooled: boolean
  routeIds?: readonly string[]
}

/** What workers may run on, by provider. One that can't be read is left out. */
export const loadFleetModelRoutes = (
  api: EngineHost,
  workspace: string | null,
  { isPooled, ...options }: ModelRoutesOptions,
): Promise<RoutableModelSet[]> =>
  loadRoutableModelSets(api, workspace, { ...options, ...(isPooled && { readSet: readPooledSet }) })

async function readPooledSet(api: EngineHost, kind: string, routeId: string, workspace: Folder) {
  const candidates = await loadFleetModelCandidates(api, kind, routeId, workspace)
  const told = candidates && (await loadWorkerModelPool(api, workspace ?? null, candidates))
  if (told?.kind !== 'done') return null
  const { needsReselection, selection } = told.pool
  return { ...candidates!, ids: needsReselection ? [] : applyFleetModelSelection(candidates!.ids, selection) }
}

// As the Engine keeps it -------------------------------------------------------------------------------------------------

export interface PoolView {
  /** 0 where nobody has chosen. */
  revision: number
  selection: FleetModelSelection | null
  /** The provider is another one since. */
  needsReselection: boolean
}

export type PoolTold =
  | { kind: 'done'; pool: PoolView }
  /** 'conflict': somebody else has chosen meanwhile. 'changed': the provider, or its models, are others. */
  | { kind: 'invalid' | 'conflict' | 'changed' | 'unavailable' }

function viewOf(pool: WorkerModelPool | null): PoolView {
  if (!pool) return { revision: 0, selection: null, needsReselection: false }
  const { mode, models, revision, needs_reselection: needsReselection } = pool
  return { revision, needsReselection, selection: mode === 'selected' ? { mode, ids: models } : { mode } }
}

function whyNot({ kind, answer }: Told<unknown>): PoolTold {
  if (kind === 'done') return { kind: 'invalid' }
  const code = answer?.status === 409 && codeOf(answer)
  if (code === 'worker_pool_revision_conflict') return { kind: 'conflict' }
  const isChanged = code === 'provider_binding_changed' || code === 'provider_inventory_changed'
  return { kind: isChanged ? 'changed' : 'unavailable' }
}

const poolPath = '/v1/providers/{route}/worker-model-pool'

export async function loadWorkerModelPool(
  api: EngineHost,
  workspace: string | null,
  { routeId }: RoutableModelSet,
): Promise<PoolTold> {
  const told = await ask(api, `GET ${poolPath}`, { params: { route: routeId }, expectedWorkspace: workspace })
  // Null says that there is none, so it is asked here whether that was said.
  const pool = told.kind === 'done' ? WorkerModelPool.nullable().safeParse(told.answer.body) : null
  return pool?.success ? { kind: 'done', pool: viewOf(pool.data) } : whyNot(told)
}

const isSameChoice = (one: FleetModelSelection | null, other: FleetModelSelection) =>
  one?.mode === other.mode && idsOf(one).toSorted().join('\n') === idsOf(other).toSorted().join('\n')

const idsOf = (selection: FleetModelSelection) => (selection.mode === 'selected' ? selection.ids : [])

/** Only where nobody has chosen since `pool` was read. */
export async function saveWorkerModelPool(
  api: EngineHost,
  workspace: string | null,
  { candidates, pool }: { candidates: RoutableModelSet; pool: PoolView },
  selection: FleetModelSelection,
): Promise<PoolTold> {
  const models = idsOf(selection)
  const isChoice = selection.mode !== 'selected' || (models.length > 0 && models.length <= mostPoolModels)
  if (!isChoice || !models.every((id) => candidates.ids.includes(id))) return { kind: 'invalid' }
  const told = await ask(api, `PUT ${poolPath}`, {
    params: { route: candidates.routeId },
    body: { mode: selection.mode, models, binding_id: candidates.binding, expected_revision: pool.revision },
    expectedWorkspace: workspace,
  })
  const saved = told.body && viewOf(told.body)
  const isMine = saved && !saved.needsReselection && saved.revision === pool.revision + 1
  return isMine && isSameChoice(saved.selection, selection) ? { kind: 'done', pool: saved } : whyNot(told)
}

// As pages keep it -------------------------------------------------------------------------------------------------------

export const fleetModelSelectionKey = (
  workspace: string,
  person: string | null,
  { routeId, binding }: RoutableModelSet,
): PrefKey => `fleet-models.${JSON.stringify([workspace, person, routeId, binding])}`

/** Null where nobody has chosen. What can't be read allows nothing. */
export function readFleetModelSelection(key: PrefKey): FleetModelSelection | null {
  const text = readPref(key)
  return text === null ? null : (read(FleetModelSelection, parseJson(text)) ?? { mode: 'none' })
}

/** False when the browser didn't take it. */
export function writeFleetModelSelection(key: PrefKey, selection: FleetModelSelection): boolean {
  writePref(key, JSON.stringify(selection))
  fleetModelsChanged.tell()
  return isPrefSaved(key)
}
