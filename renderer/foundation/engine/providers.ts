/** Who can think for the Engine: model providers, and the keys they want. */
import type { EngineProvider } from '#core/engine/providers.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import { announceConfigChanged } from './configChanged.ts'

export interface Providers {
  /** The entry that works now, else its kind. */
  current: string | null
  providers: EngineProvider[]
}

export async function loadProviders(host: EngineHost, folder?: string | null): Promise<Providers | null> {
  const list = await look(host, 'GET /v1/providers', { expectedWorkspace: folder })
  return list && { current: list.current_provider_id ?? list.current ?? null, providers: list.providers }
}

/** An entry of a kind, or the kind alone. */
export type KeyOwner = Pick<EngineProvider, 'id' | 'model_provider_id'>

/** Two entries of one kind have a key each. */
const entryOf = ({ id, model_provider_id: route }: KeyOwner) => ({
  params: { kind: id },
  query: { model_provider_id: route && route !== id ? route : null },
})

/** 'saved_for_now': without a keyring on this computer the Engine has it only until it ends. */
export type KeySaveOutcome = 'saved' | 'saved_for_now' | 'rejected' | 'forbidden' | 'conflict' | 'unreachable' | 'other'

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
  const entry = entryOf(provider)
  const { answer: check } = await ask(host, 'POST /v1/providers/{kind}/key/check', {
    ...entry,
    body: { key, ...route },
  })
  if (check?.status === 400 || check?.status === 422) return 'rejected'
  if (check?.status === 403) return 'forbidden'
  if (check?.status === 409 && !speaksOfSession(check)) return 'conflict'

  const store = async (scope: 'durable' | 'session') =>
    isWanted()
      ? (await ask(host, 'PUT /v1/providers/{kind}/key', { ...entry, body: { key, scope, ...route } })).answer
      : null
  let answer = await store('durable')
  const isForNow = answer?.status === 409 && speaksOfSession(answer)
  if (isForNow) answer = await store('session')
  const outcome = keyOutcome(answer)
  if (outcome !== 'saved') return outcome
  announceConfigChanged()
  return isForNow ? 'saved_for_now' : outcome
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
  const { kind } = await ask(host, 'DELETE /v1/providers/{kind}/key', entryOf(provider))
  if (kind === 'done') announceConfigChanged()
  return kind === 'done'
}
