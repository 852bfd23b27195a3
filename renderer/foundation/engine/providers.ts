/** Who can think for the Engine: model providers, and the keys they want. */
import { encodePathSegment } from '#core/routes/allowed.ts'
import { z } from '#core/schema.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import { lenient, orNull, record, someWords, words } from '#renderer/foundation/wire/fields.ts'
import { announceConfigChanged } from './configChanged.ts'
import { askEngine, type EngineHost, getEngine, readAnswer } from './requests.ts'

const text = orNull(words)
const flag = orNull(z.boolean())

export const EngineProvider = record(() => ({
  /** Its kind; several entries can have the same. */
  id: someWords,
  /** Names this very entry. */
  model_provider_id: text,
  display_name: words.catch(''),
  default_model: text,
  has_model_catalog: flag,
  /** 'configured', 'local', 'no_auth', 'missing', 'login_required', 'legacy' … */
  credentialState: text,
  credentialSource: text,
  credentialWritable: flag,
  credentialWritableReason: text,
  /** It can be connected by signing in. */
  browserConnect: flag,
  lastCheck: orNull(record(() => ({ ok: z.boolean(), category: text, message: text }))),
  billingRoutes: orNull(lenient(record(() => ({ id: someWords, selected: z.boolean() })))),
}))
export type EngineProvider = z.infer<typeof EngineProvider>

const ProvidersAnswer = record(() => ({
  current: text,
  current_provider_id: text,
  providers: lenient(EngineProvider).default([]),
}))

export interface Providers {
  /** The entry that works now, else its kind. */
  current: string | null
  providers: EngineProvider[]
}

export async function loadProviders(host: EngineHost, folder?: string | null): Promise<Providers | null> {
  const answer = readAnswer(ProvidersAnswer, await getEngine(host, '/v1/providers', folder))
  return answer && { current: answer.current_provider_id ?? answer.current ?? null, providers: answer.providers }
}

export const providerPath = (id: string, ...below: string[]): string =>
  ['/v1/providers', encodePathSegment(id), ...below].join('/')

/** An entry of a kind, or the kind alone. */
export type KeyOwner = Pick<EngineProvider, 'id' | 'model_provider_id'>

/** Two entries of one kind have a key each. */
const keyPath = ({ id, model_provider_id: route }: KeyOwner, below: 'key' | 'key/check') =>
  providerPath(id, below) + (route && route !== id ? `?model_provider_id=${encodeURIComponent(route)}` : '')

export type KeySaveOutcome = 'saved' | 'rejected' | 'forbidden' | 'conflict' | 'unreachable' | 'other'

/** The Engine can keep this key only until it ends. */
const speaksOfSession = (answer: Answer) => /session/i.test(JSON.stringify(answer?.body) ?? '')

/** `isWanted` is asked before the key is stored: whoever has closed the dialog stores nothing. */
export async function saveProviderKey(
  host: EngineHost,
  provider: KeyOwner,
  key: string,
  isWanted: () => boolean = () => true,
  billingRoute?: string,
): Promise<KeySaveOutcome> {
  const route = billingRoute ? { billing_route: billingRoute } : {}
  const check = await askEngine(host, {
    method: 'POST',
    path: keyPath(provider, 'key/check'),
    body: { key, ...route },
  })
  if (check?.status === 400 || check?.status === 422) return 'rejected'
  if (check?.status === 403) return 'forbidden'
  if (check?.status === 409 && !speaksOfSession(check)) return 'conflict'

  const store = async (scope: 'durable' | 'session') =>
    isWanted()
      ? askEngine(host, { method: 'PUT', path: keyPath(provider, 'key'), body: { key, scope, ...route } })
      : null
  let answer = await store('durable')
  if (answer?.status === 409 && speaksOfSession(answer)) answer = await store('session')
  if (answer && isDone(answer)) announceConfigChanged()
  return keyOutcome(answer)
}

function keyOutcome(answer: Answer): KeySaveOutcome {
  if (!answer) return 'unreachable'
  if (isDone(answer)) return 'saved'
  switch (answer.status) {
    case 400:
    case 401:
    case 413:
    case 422:
      return 'rejected'
    case 403:
      return 'forbidden'
    case 409:
      return 'conflict'
    case 502:
    case 503:
    case 504:
      return 'unreachable'
    default:
      return 'other'
  }
}

export async function deleteProviderKey(host: EngineHost, provider: KeyOwner): Promise<boolean> {
  const answer = await askEngine(host, { method: 'DELETE', path: keyPath(provider, 'key') })
  const isDeleted = answer !== null && isDone(answer)
  if (isDeleted) announceConfigChanged()
  return isDeleted
}
