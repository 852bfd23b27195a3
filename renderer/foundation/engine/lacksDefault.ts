import { GUIDE } from '#core/engine/providers.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { routeIdOf } from './providerRules.ts'
import { loadProviders } from './providers.ts'

/** What conversations begin with doesn't work, or only shows people around: it gives way to the first that does. */
export async function lacksDefault(host: EngineHost): Promise<boolean> {
  const [config, list] = await Promise.all([look(host, 'GET /v1/config'), loadProviders(host)])
  const current = list?.providers.find((provider) => routeIdOf(provider) === list.current)
  if (config?.model_available === false || current?.id === GUIDE) return true
  return ['missing', 'login_required'].includes(current?.credentialState ?? '')
}
