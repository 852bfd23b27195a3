/** Which providers a person without a model is offered first, and whether one model can be taken without a question. */
import type { EngineProvider } from '#core/engine/providers.ts'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { PRIMARY_PROVIDERS, providerOrder } from '#renderer/foundation/models/order.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

const localProviders = ['ollama', 'lmstudio']

export const routeIdOf = ({ id, model_provider_id }: EngineProvider): string => model_provider_id || id

const isShown = ({ display_name, credentialWritable, credentialState }: EngineProvider) =>
  !/\((?:legacy alias|unavailable)\)/i.test(display_name) ||
  credentialWritable === false ||
  credentialState === 'configured'

/** It could answer now. `current` is the route that the Engine is set to. */
export function isProviderUsable(provider: EngineProvider, current: string | null): boolean {
  const { credentialState: state, has_model_catalog } = provider
  if (state === 'configured') return true
  return (state === 'local' || state === 'no_auth') && (has_model_catalog === true || routeIdOf(provider) === current)
}

/** Why its key can't be written here; null where it can, or none is needed. */
export function lockedKeyLine(provider: EngineProvider): string | null {
  const { credentialWritable, credentialState, credentialSource, credentialWritableReason } = provider
  if (credentialWritable !== false || credentialState === 'no_auth') return null
  if (credentialSource === 'account_session') return translate('connect.line.uses_account')
  if (credentialSource === 'external_auth') {
    if (/plugin/i.test(credentialWritableReason ?? '')) return translate('connect.line.plugin')
    return translate('connect.line.cli', { cli: providerDisplayName(provider) })
  }
  const isBroken = credentialState === 'legacy' || /\(unavailable\)/i.test(provider.display_name)
  return translate(isBroken ? 'connect.line.needs_fixing' : 'settings.set_elsewhere')
}

/** What the person's account begins conversations with. */
export interface AccountRoute {
  model?: string | null
  model_provider?: string | null
  model_provider_id?: string | null
}

export interface QuickSetupChoices {
  readyDefault: { provider: EngineProvider; model: string } | null
  quick: EngineProvider[]
  /** Providers that differ only in a detail count as one. */
  total: number
}

export function quickSetupChoices(
  providers: readonly EngineProvider[],
  current: string | null,
  account: AccountRoute | null,
): QuickSetupChoices {
  const shown = providers.filter(isShown)
  const isCurrent = (provider: EngineProvider) => routeIdOf(provider) === current
  const usable = shown.filter((provider) => isProviderUsable(provider, current))
  const named = (ids: readonly string[]) => ids.flatMap((id) => shown.find((provider) => provider.id === id) ?? [])

  const offered = [
    ...usable.toSorted(
      (a, b) => Number(isCurrent(b)) - Number(isCurrent(a)) || providerOrder(a.id) - providerOrder(b.id),
    ),
    ...named(PRIMARY_PROVIDERS),
    ...named(localProviders).filter((one) => one.credentialState === 'local' || one.has_model_catalog),
  ]
  const withDefault = usable.filter(({ default_model }) => default_model)
  return {
    readyDefault: accountDefault(usable, account) ?? withModel(withDefault.find(isCurrent) ?? withDefault[0]),
    quick: offered.filter(({ id }, at) => offered.findIndex((other) => other.id === id) === at).slice(0, 6),
    total: new Set(shown.map(baseName)).size,
  }
}

function accountDefault(usable: readonly EngineProvider[], account: AccountRoute | null) {
  const route = account?.model_provider_id || account?.model_provider
  const provider = usable.find((one) => one.id === account?.model_provider && routeIdOf(one) === route)
  return withModel(provider, account?.model?.trim())
}

function withModel(provider: EngineProvider | undefined, wanted?: string) {
  const model = wanted || provider?.default_model
  return provider && model ? { provider, model } : null
}

const baseName = (provider: EngineProvider) => providerDisplayName(provider).replace(/\s*\((?!custom\))[^()]*\)$/i, '')
