/** A token for one call, in place of the person's key. */
import type { Clock } from '#core/clock.ts'
import type { LiveVoiceProvider } from '#core/records/voice.ts'
import { z } from '#core/schema.ts'
import { createAsk } from '#main/engine/ask.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import { sendByFetch } from '#main/engine/send.ts'
import type { VoiceAddresses } from './addresses.ts'
import { isAllowedModel, type VoiceSettingsService } from './settings.ts'

/**
 * expiresAt is in milliseconds, on the scale of clock.now(). A workspace is given for alibaba
 * alone.
 */
export interface VoiceToken {
  token: string
  expiresAt: number
  workspace?: string
}

export interface TokenNeeds {
  clock: Clock
  fetch: Fetch
  addresses: VoiceAddresses
}

const lifeMs = 60_000
const patienceMs = 12_000
const answerLimit = 32_768

const Token = z.string().regex(/^[!-~]{1,12000}$/)
/**
 * expires_at is in whole seconds, unlike the expiresAt made from it.
 */
const Secret = z.object({ value: Token, expires_at: z.int().positive() })

export function createTokens({ clock, fetch, addresses }: TokenNeeds) {
  const ask = createAsk(sendByFetch(fetch), clock)

  /** Rejects where there is none. */
  return async (
    stand: ReturnType<VoiceSettingsService['stand']>,
    provider: LiveVoiceProvider,
    model: string,
    signal: AbortSignal,
  ): Promise<VoiceToken> => {
    const { enabled, provider: chosen, model: chosenModel, keys, workspace } = await stand.read()
    // The caller's provider and model have to be those the person has chosen, and the model is
    // checked against the list again, since the stored settings may name one that is no longer on
    // it.
    const isChosen = enabled && chosen === provider && chosenModel === model && isAllowedModel(provider, model)
    const key = keys[provider]
    // Asked after the read, because the call may have been given up, or its window, person or
    // settings changed, while the read waited behind other commands.
    if (signal.aborted || !stand.holds() || !isChosen || !key) throw new Error('There is no key for this call.')
    // Taken before the provider is asked, so the time the request takes shortens the life counted
    // here instead of stretching it.
    const deadline = clock.now() + lifeMs
    // No request is made in this case: the token is the key itself, and the deadline is only the
    // one counted here.
    if (provider === 'alibaba') {
      if (!workspace) throw new Error('The key has no workspace.')
      return { token: key, expiresAt: deadline, workspace }
    }

    // The path goes into the address; headers and body are spread into the question.
    const { path, ...request } = requests[provider](key, model, clock.now())
    const question = { method: 'POST', ...request, limitMs: patienceMs, mostBytes: answerLimit, signal }
    const reply = await ask(new URL(`${addresses.http(provider)}${path}`), question)
    if (!reply.ok) throw new Error(`The provider has answered ${reply.status}.`)
    const given = tokenIn(provider, reply.body, deadline)
    // Whoever answers the key itself has made no token.
    if (Object.values(keys).includes(given.token)) throw new Error('This is no token.')
    return given
  }
}

/**
 * Takes the earlier of two ends where the provider names one. With a deadline of 1,060,000 ms and
 * expires_at of 1050 s, the token ends at 1,050,000 ms. An answer of another shape throws.
 */
function tokenIn(provider: LiveVoiceProvider, said: unknown, deadline: number) {
  if (provider === 'google') return { token: z.object({ name: Token }).parse(said).name, expiresAt: deadline }
  const { value, expires_at } = Secret.parse(said)
  return { token: value, expiresAt: Math.min(deadline, expires_at * 1000) }
}

const inMs = (now: number, ms: number) => new Date(now + ms).toISOString()

/**
 * There is no entry for alibaba, which has returned before this table is used.
 */
const requests = {
  openai: (key: string, model: string) => ({
    path: '/v1/realtime/client_secrets',
    headers: { authorization: `Bearer ${key}` },
    body: {
      expires_after: { anchor: 'created_at', seconds: 60 },
      session: { type: 'realtime', model, output_modalities: ['audio'], tools: [] },
    },
  }),
  // Two ends: a new session can be opened for one minute, while the token itself runs for
  // 1,800,000 ms, half an hour. It is good for one use.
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
