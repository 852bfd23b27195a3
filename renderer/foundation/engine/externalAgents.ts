/** Coding agents of other makers that are installed on this computer, and that the Engine can drive. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { z } from '#core/schema.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { readPref } from '#renderer/foundation/kept/prefs.ts'
import { lenient, orNull, read, record, someWords, words } from '#renderer/foundation/wire/fields.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { type EngineHost, getEngine } from './requests.ts'

/** What programs say of themselves can hold anything. */
const cleanText = orNull(words).transform(
  (text) =>
    text
      ?.replace(/[\0-\x1f\x7f]/g, '')
      .trim()
      .slice(0, 200) || null,
)
const isTrue = orNull(z.literal(true)).transform((value) => value === true)
const Transport = z.enum(['acp', 'cli'])

export const ExternalAgent = record(() => ({
  id: someWords,
  name: someWords,
  state: orNull(words),
  version: cleanText,
  acp: orNull(z.enum(['native', 'adapter', 'unreachable'])),
  transport: orNull(Transport),
  transports: lenient(Transport).catch([]),
  custom: isTrue,
  needs_update: isTrue,
  min_version: cleanText,
  upgrade: cleanText,
  login: cleanText,
  runnable: isTrue,
  depth: orNull(z.enum(['driven', 'observed'])),
  auth_status: orNull(words),
  reason: cleanText,
})).transform((agent) => ({
  id: agent.id,
  name: agent.name,
  /** It is installed. */
  found: agent.state === 'installed',
  version: agent.version,
  acp: agent.acp ?? null,
  transport: agent.transport ?? null,
  transports: agent.transports,
  /** The person has set it up. */
  custom: agent.custom,
  needsUpdate: agent.needs_update,
  minimum: agent.min_version,
  /** Commands that the person may run. */
  upgrade: agent.upgrade,
  login: agent.login,
  runnable: agent.runnable,
  depth: agent.depth ?? null,
  auth: authOf(agent.auth_status),
  reason: agent.reason,
}))
export type ExternalAgent = z.infer<typeof ExternalAgent>

function authOf(status: string | null | undefined): 'signed_in' | 'signed_out' | 'unknown' {
  if (status === 'signed_in') return status
  return status === 'signed_out' || status === 'needs_sign_in' ? 'signed_out' : 'unknown'
}

/** The person can switch them off. */
export const externalAgentsEnabled = (): boolean => readPref('connect.agents') !== '0'

const number = '(0|[1-9]\\d*)'
const versionForm = new RegExp(`^v?${number}\\.${number}\\.${number}(?:-[\\w.-]+)?(?:\\+[\\w.-]+)?$`)
const agentsVersion = [0, 10, 5]

/** Whether the Engine can drive agents that need its later version. */
export function meetsAgentsVersion(version: string | null | undefined): boolean {
  const numbers = versionForm
    .exec(version?.trim() ?? '')
    ?.slice(1)
    .map(Number)
  if (!numbers) return false
  const at = numbers.findIndex((number, place) => number !== agentsVersion[place])
  return at < 0 || numbers[at]! > agentsVersion[at]!
}

export function isExternalAgentListed(id: string, version: string | null | undefined): boolean {
  if (id === 'gemini') return false
  return id !== 'devin' || meetsAgentsVersion(version)
}

const AgentsAnswer = record(() => ({ agents: lenient(ExternalAgent) }))

export function parseExternalAgents(body: unknown, version: string | null | undefined): ExternalAgent[] | null {
  const agents = read(AgentsAnswer, body)?.agents
  return agents?.filter(({ id, custom }) => custom || isExternalAgentListed(id, version)) ?? null
}

/** A version that is known already is taken as it is. */
export async function engineVersionOf(host: Pick<HostApi, 'state'>, version?: string | null): Promise<string | null> {
  if (version) return version
  const state = await host.state().catch(() => null)
  return state?.engine.version ?? null
}

const path = '/v1/agents/external'

export async function listExternalAgents(
  host: EngineHost & Pick<HostApi, 'state'>,
  version?: string | null,
): Promise<ExternalAgent[] | null> {
  const [answer, known] = await Promise.all([getEngine(host, path), engineVersionOf(host, version)])
  return answer && isDone(answer) ? parseExternalAgents(answer.body, known) : null
}

/** Whether the Engine knows of such agents at all. */
export type AgentsRoute = 'available' | 'unsupported' | 'unreachable'

export async function checkExternalAgentsRoute(host: EngineHost): Promise<AgentsRoute> {
  const answer = await getEngine(host, path)
  if (answer && isDone(answer)) return 'available'
  return answer?.status === 404 || answer?.status === 405 ? 'unsupported' : 'unreachable'
}

export function agentsSectionState(
  enabled: boolean,
  route: AgentsRoute | null,
): { shown: boolean; reason: TextKey | null } {
  if (!enabled || route === null) return { shown: false, reason: null }
  return route === 'available' ? { shown: true, reason: null } : { shown: false, reason: `connect.agents.${route}` }
}

export function agentsListView(
  enabled: boolean,
  route: AgentsRoute | null,
  count: number | null,
): 'disabled' | 'hidden' | 'loading' | 'list' | 'empty' | 'reason' {
  if (!enabled) return 'disabled'
  if (route === null) return 'hidden'
  if (route !== 'available') return 'reason'
  if (count === null) return 'loading'
  return count > 0 ? 'list' : 'empty'
}
