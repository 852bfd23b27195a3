/** How a provider stands with the person, the same wherever providers are listed. */
import type { EngineProvider } from '#core/engine/providers.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { providerDisplayName } from './providerModels.ts'

/** Names this entry among all: its route, else its kind. */
export const routeIdOf = ({ id, model_provider_id }: Pick<EngineProvider, 'id' | 'model_provider_id'>): string =>
  model_provider_id || id

/** One that is no longer offered stays in sight only for whoever uses it, or must learn who holds its key. */
export const isProviderShown = ({ display_name, credentialWritable, credentialState }: EngineProvider): boolean =>
  !/\((?:legacy alias|unavailable)\)/i.test(display_name) ||
  credentialWritable === false ||
  credentialState === 'configured'

/** It could answer now. `current` is the route that the Engine is set to. */
export function isProviderConnected(provider: EngineProvider, current: string | null): boolean {
  const { credentialState: state, has_model_catalog } = provider
  if (state === 'configured') return true
  return (state === 'local' || state === 'no_auth') && (has_model_catalog === true || routeIdOf(provider) === current)
}

/** Somebody else holds its key. */
export const isKeyLocked = ({ credentialWritable, credentialState }: EngineProvider): boolean =>
  credentialWritable === false && credentialState !== 'no_auth'

export const isProviderPickable = (provider: EngineProvider, current: string | null): boolean =>
  !isKeyLocked(provider) || isProviderConnected(provider, current)

/** Why its key can't be changed here; null where it can, or none is needed. */
export function credentialSourceLine(provider: EngineProvider): string | null {
  const { credentialState, credentialSource, credentialWritableReason } = provider
  if (!isKeyLocked(provider)) return null
  if (credentialSource === 'account_session') return translate('connect.line.uses_account')
  if (credentialSource === 'external_auth') {
    if (/plugin/i.test(credentialWritableReason ?? '')) return translate('connect.line.plugin')
    return translate('connect.line.cli', { cli: providerDisplayName(provider) })
  }
  const isBroken = credentialState === 'legacy' || /\(unavailable\)/i.test(provider.display_name)
  return translate(isBroken ? 'connect.line.needs_fixing' : 'settings.set_elsewhere')
}

/** "Kimi (Anthropic API)" is Kimi in one of its forms. */
export function splitProviderName(provider: EngineProvider): { base: string; detail: string | null } {
  const name = providerDisplayName(provider)
  const [, base, detail] = /^(.*\S)\s+\(([^()]+)\)$/.exec(name) ?? []
  return base && detail && detail !== 'custom' ? { base, detail } : { base: name, detail: null }
}
