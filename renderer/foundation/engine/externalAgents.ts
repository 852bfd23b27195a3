/** Coding agents of other makers that are installed on this computer, and that the Engine can drive. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { readPref } from '#renderer/foundation/kept/prefs.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/** The person can switch them off. */
export const externalAgentsEnabled = (): boolean => readPref('connect.agents') !== '0'

/**
 * A leading zero isn't allowed, so "0.010.5" is no version.
 */
const number = '(0|[1-9]\\d*)'
/**
 * Only the three numbers are captured. What follows "-" or "+" may be there but isn't compared:
 * "0.10.5-rc.1" counts as 0.10.5.
 */
const versionForm = new RegExp(`^v?${number}\\.${number}\\.${number}(?:-[\\w.-]+)?(?:\\+[\\w.-]+)?$`)
const agentsVersion = [0, 10, 5]

/** Whether the Engine can drive agents that need its later version. */
export function meetsAgentsVersion(version: string | null | undefined): boolean {
  const numbers = versionForm
    .exec(version?.trim() ?? '')
    ?.slice(1)
    .map(Number)
  if (!numbers) return false
  // The first place that differs decides, and -1 means that all are equal, which is enough. For
  // 0.11.0 that is the second place, where 11 exceeds 10; the lower third number no longer
  // matters.
  const at = numbers.findIndex((number, place) => number !== agentsVersion[place])
  return at < 0 || numbers[at]! > agentsVersion[at]!
}

export function isExternalAgentListed(id: string, version: string | null | undefined): boolean {
  if (id === 'gemini') return false
  return id !== 'devin' || meetsAgentsVersion(version)
}

/** A version that is known already is taken as it is. */
export async function engineVersionOf(host: Pick<HostApi, 'state'>, version?: string | null): Promise<string | null> {
  if (version) return version
  // A host that fails to answer leaves the version unknown. That hides `devin`, while the rest of
  // the list still appears.
  const state = await host.state().catch(() => null)
  return state?.engine.version ?? null
}

export async function listExternalAgents(
  host: EngineHost & Pick<HostApi, 'state'>,
  version?: string | null,
): Promise<ExternalAgent[] | null> {
  const [told, known] = await Promise.all([ask(host, 'GET /v1/agents/external'), engineVersionOf(host, version)])
  const agents = told.kind === 'done' ? told.body?.agents : null
  // An agent that the person added is kept whatever its id. Null means that the list couldn't be
  // had, an empty list that there are none.
  return agents?.filter(({ id, custom }) => custom || isExternalAgentListed(id, known)) ?? null
}

/** Whether the Engine knows of such agents at all. */
export type AgentsRoute = 'available' | 'unsupported' | 'unreachable'

export async function checkExternalAgentsRoute(host: EngineHost): Promise<AgentsRoute> {
  const { kind, answer } = await ask(host, 'GET /v1/agents/external')
  if (kind === 'done') return 'available'
  // Both statuses say that the Engine answered but has no such route. Anything else, no answer
  // included, may be different next time.
  return answer?.status === 404 || answer?.status === 405 ? 'unsupported' : 'unreachable'
}

export function agentsSectionState(
  enabled: boolean,
  route: AgentsRoute | null,
): { shown: boolean; reason: TextKey | null } {
  // A null `route` hasn't been checked yet, so no reason is given either.
  if (!enabled || route === null) return { shown: false, reason: null }
  return route === 'available' ? { shown: true, reason: null } : { shown: false, reason: `connect.agents.${route}` }
}

export function agentsListView(
  enabled: boolean,
  route: AgentsRoute | null,
  count: number | null,
): 'disabled' | 'hidden' | 'loading' | 'list' | 'empty' | 'reason' {
  // The order counts: a missing count means loading only once the route is known to be available.
  if (!enabled) return 'disabled'
  if (route === null) return 'hidden'
  if (route !== 'available') return 'reason'
  if (count === null) return 'loading'
  return count > 0 ? 'list' : 'empty'
}
