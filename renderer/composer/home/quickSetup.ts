/** Which providers a person without a model is offered first, and whether one model can be taken without a question. */
import { type EngineProvider, GUIDE } from '#core/engine/providers.ts'
import {
  isProviderConnected,
  isProviderShown,
  routeIdOf,
  splitProviderName,
} from '#renderer/foundation/engine/providerRules.ts'
import { PRIMARY_PROVIDERS, providerOrder } from '#renderer/foundation/models/order.ts'

const localProviders = ['ollama', 'lmstudio']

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
  /** The Engine's own plain agent, which needs no model. */
  guide: EngineProvider | null
}

export function quickSetupChoices(
  providers: readonly EngineProvider[],
  current: string | null,
  account: AccountRoute | null,
): QuickSetupChoices {
  const shown = providers.filter(isProviderShown)
  // Routes are compared, not ids, because entries that share an id can lead to different routes.
  const isCurrent = (provider: EngineProvider) => routeIdOf(provider) === current
  const usable = shown.filter((provider) => isProviderConnected(provider, current))
  // Keeps the order of the ids, not that of the providers. An id that isn't shown adds nothing,
  // and of several entries with one id the first is taken.
  const named = (ids: readonly string[]) => ids.flatMap((id) => shown.find((provider) => provider.id === id) ?? [])

  // The order matters: quick keeps the first entry of each id and then cuts at six, so a usable
  // provider wins over its own repeat from the fixed lists.
  const offered = [
    ...usable.toSorted(
      (a, b) => Number(isCurrent(b)) - Number(isCurrent(a)) || providerOrder(a.id) - providerOrder(b.id),
    ),
    ...named(PRIMARY_PROVIDERS),
    ...named(localProviders).filter((one) => one.credentialState === 'local' || one.has_model_catalog),
  ]
  // The fallback when the account settles nothing: the current provider if it has a default model,
  // else the first such one in the order given, not in the sorted order.
  const withDefault = usable.filter(({ default_model }) => default_model)
  return {
    readyDefault: accountDefault(usable, account) ?? withModel(withDefault.find(isCurrent) ?? withDefault[0]),
    quick: offered.filter(({ id }, at) => offered.findIndex((other) => other.id === id) === at).slice(0, 6),
    total: new Set(shown.map((provider) => splitProviderName(provider).base)).size,
    guide: providers.find(({ id, credentialState }) => id === GUIDE && credentialState === 'no_auth') ?? null,
  }
}

function accountDefault(usable: readonly EngineProvider[], account: AccountRoute | null) {
  // An empty route id counts as absent too, and the provider's id then serves as the route.
  const route = account?.model_provider_id || account?.model_provider
  // Both must match: the id alone could pick a sibling entry with another route.
  const provider = usable.find((one) => one.id === account?.model_provider && routeIdOf(one) === route)
  return withModel(provider, account?.model?.trim())
}

/**
 * A blank wish falls back to the provider's default model. Without a provider or any model the
 * answer is null, which lets the caller's ?? go on.
 */
function withModel(provider: EngineProvider | undefined, wanted?: string) {
  const model = wanted || provider?.default_model
  return provider && model ? { provider, model } : null
}
