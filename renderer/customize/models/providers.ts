/** Which providers the page lists, in which order, and what can be done about each. */
import type { EngineProvider } from '#core/engine/providers.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { isProviderConnected, isProviderShown, routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { providerKey } from '#renderer/foundation/models/records.ts'
import type { ConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

export const keyOf = ({ id, model_provider_id }: EngineProvider): string => providerKey(id, model_provider_id)

/** Each once. `current` is the route that the Engine is set to. */
export function connectedProviders(providers: readonly EngineProvider[], current: string | null): EngineProvider[] {
  const listed = new Map<string, EngineProvider>()
  for (const provider of providers) {
    const key = keyOf(provider)
    if (listed.has(key) || !isProviderShown(provider) || !isProviderConnected(provider, current)) continue
    listed.set(key, provider)
  }
  return [...listed.values()]
}

export const hasFailed = ({ lastCheck }: EngineProvider): boolean => lastCheck?.ok === false

/** The one in use first, then what needs the person; what they have hidden comes last. */
export function inOrder(
  providers: readonly EngineProvider[],
  current: string | null,
  hidden: ReadonlySet<string>,
): EngineProvider[] {
  const rank = (provider: EngineProvider) => {
    if (routeIdOf(provider) === current) return 0
    if (hasFailed(provider)) return 1
    return hidden.has(keyOf(provider)) ? 3 : 2
  }
  const name = providerDisplayName
  return providers.toSorted((a, b) => rank(a) - rank(b) || name(a).localeCompare(name(b)))
}

export const FILTERS = ['all', 'visible', 'hidden', 'attention'] as const
export type Filter = (typeof FILTERS)[number]

export function passes(provider: EngineProvider, filter: Filter, isHidden: boolean): boolean {
  if (filter === 'all') return true
  return filter === 'attention' ? hasFailed(provider) : isHidden === (filter === 'hidden')
}

export function isFound(provider: EngineProvider, search: string): boolean {
  const { id, model_provider_id: route, default_model: model } = provider
  const words = [providerDisplayName(provider), id, route ?? '', model ?? ''].join(' ')
  return words.toLowerCase().includes(search.trim().toLowerCase())
}

const signInSources = ['oauth', 'browser', 'chatgpt', 'session']

const isOwnCredential = ({ credentialWritable, credentialState }: EngineProvider) =>
  credentialWritable !== false && credentialState === 'configured'

export const isKeyReplaceable = (provider: EngineProvider): boolean =>
  isOwnCredential(provider) && provider.credentialSource === 'secret_store'

export function canReauthenticate(provider: EngineProvider): boolean {
  const source = provider.credentialSource?.toLowerCase() ?? ''
  if (!isOwnCredential(provider) || source === 'secret_store') return false
  return provider.browserConnect === true || signInSources.includes(source) || provider.id === 'openai-codex'
}

interface Renewal {
  label: TextKey
  request: ConnectRequest
}

/** How the person gives it another key, or signs in anew. Null where neither is up to them, and so they can't disconnect it. */
export function renewalOf(provider: EngineProvider): Renewal | null {
  const route = routeIdOf(provider)
  if (isKeyReplaceable(provider)) return { label: 'models.replace_key', request: { provider: route, replace: true } }
  if (canReauthenticate(provider)) return { label: 'models.reauthenticate', request: { provider: route, ask: true } }
  return null
}

/** In one line, without what may stand in it of a key. Null when the last call went well. */
export function lastCallFailureReason({ lastCheck }: EngineProvider): string | null {
  if (!lastCheck || lastCheck.ok) return null
  const message = (lastCheck.message ?? '').replace(/[\s\p{Cc}]+/gu, ' ').trim()
  return redactCredentials(message) || lastCheck.category?.trim() || translate('tool.error')
}
