import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, pause, systemClock } from '#core/clock.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import { engineVersionOf, isExternalAgentListed } from '#renderer/foundation/engine/externalAgents.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'

export type ExternalAgentsProbe =
  /** An Engine can do without such agents; those that are installed come first. */
  | { kind: 'ready'; value: { kind: 'unsupported' } | { kind: 'available'; agents: ExternalAgent[] } }
  | { kind: 'failed' }

const PROBE_MS = 10_000
const failed = { kind: 'failed' } as const

/** Which agent programs there are. To tell, the Engine may have to start each of them, and one may never answer. */
export async function probeExternalAgents(
  host: EngineHost & Pick<HostApi, 'state'>,
  engineVersion?: string | null,
  { clock = systemClock, timeoutMs = PROBE_MS }: { clock?: Clock; timeoutMs?: number } = {},
): Promise<ExternalAgentsProbe> {
  const asked = Promise.all([ask(host, 'GET /v1/agents/external'), engineVersionOf(host, engineVersion)])
  const answered = await Promise.race([asked, pause(clock, timeoutMs)])
  if (!answered) return failed
  const [{ answer, kind, body }, version] = answered
  if ([404, 405, 501].includes(answer?.status ?? 0)) return { kind: 'ready', value: { kind: 'unsupported' } }
  if (kind !== 'done' || !body) return failed
  const agents = body.agents
    .filter(({ id, custom }) => custom || isExternalAgentListed(id, version))
    .sort((a, b) => Number(b.found) - Number(a.found))
  return { kind: 'ready', value: { kind: 'available', agents } }
}
