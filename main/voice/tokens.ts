/** A token for one call, in place of the person's key. */
import type { Clock } from '#core/clock.ts'
import type { LiveVoiceProvider } from '#core/records/voice.ts'
import { z } from '#core/schema.ts'
import { readBodyLimited } from '#main/engine/answer.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { VoiceAddresses } from './addresses.ts'
import { isAllowedModel, type VoiceSettingsService } from './settings.ts'

export type VoiceToken =
  | { ok: true; token: string; expiresAt: number; workspace?: string }
  | { ok: false; reason: 'changed' | 'disabled' | 'missing_key' | 'rejected' | 'unavailable' }

export interface TokenNeeds {
  clock: Clock
  fetch: Fetch
  addresses: VoiceAddresses
}

const lifeMs = 60_000
const patienceMs = 12_000
const answerLimit = 32_768

const Token = z.string().regex(/^[!-~]{1,12000}$/)
const Secret = z.object({ value: Token, expires_at: z.int().positive() })

export function createTokens({ clock, fetch, addresses }: TokenNeeds) {
  async function mint(
    stand: ReturnType<VoiceSettingsService['stand']>,
    provider: LiveVoiceProvider,
    model: string,
    signal: AbortSignal,
  ): Promise<VoiceToken> {
    const holds = () => !signal.aborted && stand.holds()
    const settings = await stand.read()
    if (!holds()) return { ok: false, reason: 'changed' }
    if (!settings.enabled) return { ok: false, reason: 'disabled' }
    const isChosen = settings.provider === provider && settings.model === model
    if (!isChosen || !isAllowedModel(provider, model)) return { ok: false, reason: 'changed' }
    const { keys, workspace } = settings
    const key = keys[provider]
    if (!key) return { ok: false, reason: 'missing_key' }
    const deadline = clock.now() + lifeMs
    if (provider === 'alibaba') {
      return workspace ? { ok: true, token: key, expiresAt: deadline, workspace } : { ok: false, reason: 'missing_key' }
    }

    const late = new AbortController()
    const cancel = clock.after(patienceMs, () => late.abort())
    try {
      const { path, headers, body } = requests[provider](key, model, clock.now())
      const answer = await fetch(`${addresses.http(provider)}${path}`, {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...headers },
        body: JSON.stringify(body),
        redirect: 'error',
        credentials: 'omit',
        signal: AbortSignal.any([signal, late.signal]),
      })
      if (!answer.ok) {
        await answer.body?.cancel()
        return { ok: false, reason: [400, 401, 403].includes(answer.status) ? 'rejected' : 'unavailable' }
      }
      const said: unknown = JSON.parse(await readBodyLimited(answer, answerLimit))
      if (!holds()) return { ok: false, reason: 'changed' }
      const { token, expiresAt } = tokenIn(provider, said, deadline)
      // Whoever answers the key itself has made no token.
      const isToken = expiresAt > clock.now() && !Object.values(keys).includes(token)
      return isToken ? { ok: true, token, expiresAt } : { ok: false, reason: 'unavailable' }
    } finally {
      cancel()
    }
  }

  return (...given: Parameters<typeof mint>): Promise<VoiceToken> =>
    mint(...given).catch(() => ({ ok: false, reason: 'unavailable' }))
}

function tokenIn(provider: LiveVoiceProvider, said: unknown, deadline: number) {
  if (provider === 'google') return { token: z.object({ name: Token }).parse(said).name, expiresAt: deadline }
  const { value, expires_at } = Secret.parse(said)
  return { token: value, expiresAt: Math.min(deadline, expires_at * 1000) }
}

const inMs = (now: number, ms: number) => new Date(now + ms).toISOString()

const requests = {
  openai: (key: string, model: string) => ({
    path: '/v1/realtime/client_secrets',
    headers: { authorization: `Bearer ${key}` },
    body: {
      expires_after: { anchor: 'created_at', seconds: 60 },
      session: { type: 'realtime', model, output_modalities: ['audio'], tools: [] },
    },
  }),
  google: (key: string, model: string, now: number) => ({
    path: '/v1beta/auth_tokens',
    headers: { 'x-goog-api-key': key },
    body: {
      uses: 1,
      expireTime: inMs(now, 1_800_000),
      newSessionExpireTime: inMs(now, lifeMs),
      bidiGenerateContentSetup: { model: `models/${model}`, generationConfig: { responseModalities: ['AUDIO'] } },
      fieldMask: 'model,generationConfig.responseModalities,tools',
    },
  }),
  xai: (key: string, model: string) => ({
    path: '/v1/realtime/client_secrets',
    headers: { authorization: `Bearer ${key}` },
    body: { expires_after: { seconds: 60 }, session: { model } },
  }),
}
