/** What new conversations begin with, as the Engine is set up. */
import { loadProviders } from '#renderer/foundation/engine/providers.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'

export interface EngineDefaults {
  /** Null while there is none that could answer. */
  model: string | null
  effort: string | null
  permission: string | null
}

/** Null when the Engine doesn't say. */
export async function loadEngineDefaults(host: EngineHost): Promise<EngineDefaults | null> {
  const [config, providers] = await Promise.all([look(host, 'GET /v1/config'), loadProviders(host)])
  if (!config) return null
  const current = providers?.providers.find(
    ({ id, model_provider_id }) => providers.current !== null && [model_provider_id, id].includes(providers.current),
  )
  const canAnswer = config.model_available !== false && current?.credentialState !== 'missing'
  return {
    model: (canAnswer && config.model) || null,
    effort: config.reasoning_effort ?? null,
    permission: config.approval_mode ?? null,
  }
}
