/**
 * Before the host sends a person's work to something that listens on this computer, that must prove to be an Engine of
 * a kind we speak with, bound to this computer alone, which demands a token and accepts ours.
 */
import type { Clock } from '#core/clock.ts'
import { RuntimeInfo } from '#core/engine/info.ts'
import { z } from '#core/schema.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { createAsk } from './ask.ts'
import type { Send } from './send.ts'

/** An Engine that is ours, but too old, too new, or without something we need. */
export class EngineHandshakeError extends Error {}

export interface EngineIdentity {
  version: string
  commit: string | null
  /** As `EngineView` has it. */
  settings?: string
  schedule?: string
  newestThread?: string
}

export type Fetch = typeof fetch

export interface ProbeNeeds {
  send: Send
  clock: Clock
  texts: Pick<HostTexts, 'hostTranslate'>
}

const looseInfo = z.object({ ridavuz_version: z.string().optional(), ridavuz_commit: z.string().optional() })

export type EngineProbes = ReturnType<typeof createEngineProbes>

/** With `stopped` every question ends as soon as nobody needs its answer any more. */
export function createEngineProbes({ send, clock, texts }: ProbeNeeds, stopped?: AbortSignal) {
  const ask = createAsk(send, clock)

  async function fetchRuntimeInfo(endpoint: URL, token: string, limitMs = 1500): Promise<unknown> {
    const question = { headers: { authorization: `Bearer ${token}` }, limitMs, mostBytes: 65_536, signal: stopped }
    const { ok, body } = await ask(new URL('/v1/runtime/info', endpoint), question)
    if (!ok) throw new Error(texts.hostTranslate('engine.ridavuz_rejected_the_connection_http'))
    if (body === undefined) throw new SyntaxError('the answer is not JSON')
    return body
  }

  /**
   * Throws whenever the Engine can't be used. An `EngineHandshakeError` means that it is an Engine on our address which
   * will never do; after any other failure a better one may still appear there.
   */
  async function checkEngineHandshake(
    endpoint: URL,
    token: string,
    { strict = true, limitMs }: { strict?: boolean; limitMs?: number } = {},
  ): Promise<EngineIdentity> {
    const answer = await fetchRuntimeInfo(endpoint, token, limitMs)
    if (!strict) {
      const info = looseInfo.safeParse(answer).data
      return { version: info?.ridavuz_version ?? 'replay', commit: info?.ridavuz_commit ?? null }
    }
    const info = RuntimeInfo.parse(answer)
    const { threads, turns, event_replay, turn_operation_idempotency } = info.capabilities
    const unusable = () => texts.hostTranslate('engine.this_build_needs_an_authenticated_ridavuz_e')
    if (
      info.service !== 'ridavuz-runtime-api' ||
      !info.auth_required ||
      info.port !== Number(endpoint.port) ||
      withoutBrackets(info.bind_host) !== withoutBrackets(endpoint.hostname)
    ) {
      throw new Error(unusable())
    }
    if (
      info.runtime_api_version.split('.')[0] !== '1' ||
      !isSupportedEngineVersion(info.ridavuz_version) ||
      !(threads && turns && event_replay && turn_operation_idempotency)
    ) {
      throw new EngineHandshakeError(unusable())
    }
    const commit = info.ridavuz_commit
    return {
      version: info.ridavuz_version,
      commit: commit && commit !== 'unknown' ? commit : null,
      ...(info.settings_file !== undefined && { settings: info.settings_file }),
      ...(info.schedule !== undefined && { schedule: info.schedule }),
      ...(info.newest_thread !== undefined && { newestThread: info.newest_thread }),
    }
  }

  async function probeEngineToken(endpoint: URL, token: string): Promise<'accepted' | 'rejected' | 'unavailable'> {
    try {
      const question = { headers: { authorization: `Bearer ${token}` }, limitMs: 1500, mostBytes: 0, signal: stopped }
      const { ok, status } = await ask(new URL('/v1/threads?limit=1', endpoint), question)
      if (ok) return 'accepted'
      return status === 401 || status === 403 ? 'rejected' : 'unavailable'
    } catch {
      return 'unavailable'
    }
  }

  /** Whether anything answers there at all, for the problems log. */
  async function probeEngineHealth(endpoint: URL, limitMs: number): Promise<string> {
    try {
      const { ok, status, body } = await ask(new URL('/health', endpoint), {
        limitMs,
        mostBytes: 1024,
        signal: stopped,
      })
      if (!ok) return `HTTP ${status}`
      const health = body as { status?: unknown; service?: unknown } | undefined
      return health?.status === 'ok' && health.service === 'ridavuz-runtime-api' ? 'ok' : 'invalid response'
    } catch (error) {
      return describeFailure(error)
    }
  }

  return { fetchRuntimeInfo, checkEngineHandshake, probeEngineToken, probeEngineHealth }
}

const withoutBrackets = (host: string) => host.replace(/^\[|\]$/g, '')

/** An address on this computer, given by number: a name could be made to lead elsewhere. */
export function loopbackEngineUrl(text: string): URL | null {
  const url = URL.parse(text)
  if (url?.protocol !== 'http:' || !url.port || url.username || url.password) return null
  if (url.pathname !== '/' || url.search || url.hash || /[?#]/.test(text)) return null
  const host = withoutBrackets(url.hostname)
  return /^127(\.\d+){3}$/.test(host) || host === '::1' ? url : null
}

export const isEngineTokenShape = (text: string) => /^[A-Za-z0-9._-]{32,4096}$/.test(text)

/** Host and Engine speak to each other only within 0.10; of the versions before a release, none before 0.10.0. */
export function isSupportedEngineVersion(version: string) {
  const match = /^0\.10\.(0|[1-9]\d*)(-.+)?$/s.exec(version.split('+')[0]!)
  return match !== null && (match[1] !== '0' || match[2] === undefined)
}

/** One line for the problems log: what kind of failure it was and what it said, down to its cause. */
export function describeFailure(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  if (error instanceof z.ZodError)
    return `unexpected answer (${error.issues.map((issue) => issue.path.join('.')).join(', ')})`
  const cause = error.cause instanceof Error ? `: ${describeFailure(error.cause)}` : ''
  const code = (error as NodeJS.ErrnoException).code
  return `${error.name}: ${error.message}${code ? ` (${code})` : ''}${cause}`.replace(/\s+/g, ' ')
}
