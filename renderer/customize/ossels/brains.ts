/** Who can think for a specialist: a model of a connected provider, or a coding agent of another maker. */
import { useEffect, useState } from 'react'
import { externalAgentsEnabled, listExternalAgents } from '#renderer/foundation/engine/externalAgents.ts'
import { loadProviderModels, providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { isProviderConnected, routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { loadProviders } from '#renderer/foundation/engine/providers.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

export type Brain = Pick<VuzezIdentity, 'model' | 'providerId' | 'externalAgentId'>

export interface CrewBrainOption extends Brain {
  value: string
  label: string
}

export const crewBrainValue = ({ model, providerId, externalAgentId }: Brain): string => {
  if (externalAgentId) return `acp:${externalAgentId}`
  return model ? `model:${providerId ?? ''}:${model}` : ''
}

export const externalAgentOptionLabel = (name: string, transport: string | null | undefined): string =>
  `${name} (${transport === 'cli' ? 'CLI' : 'ACP'})`

const optionOf = (brain: Brain, label: string): CrewBrainOption => ({ ...brain, label, value: crewBrainValue(brain) })

async function listProviderBrainOptions(host: EngineHost): Promise<CrewBrainOption[]> {
  const loaded = await loadProviders(host)
  const connected = loaded?.providers.filter((provider) => isProviderConnected(provider, loaded.current)) ?? []
  const options = connected.map(async (provider) => {
    const list = await loadProviderModels(host, provider.id, false, { route: provider.model_provider_id })
    const ids = list?.models.map(({ id }) => id) ?? []
    const usual = ids.length === 0 && provider.default_model ? [provider.default_model] : ids
    const name = providerDisplayName(provider)
    return usual.map((model) => optionOf({ model, providerId: routeIdOf(provider) }, `${model} (${name})`))
  })
  return (await Promise.all(options)).flat()
}

/** Empty until the Engine has said what there is. */
export function useCrewBrainOptions(): readonly CrewBrainOption[] {
  const api = useHost(({ api }) => api)
  const engine = useHost(({ state }) => state.engine.state)
  const version = useHost(({ state }) => state.engine.version)
  const [options, setOptions] = useState<readonly CrewBrainOption[]>([])

  useEffect(() => {
    if (engine !== 'ready') return
    let isOver = false
    const agents = externalAgentsEnabled() ? listExternalAgents(api, version) : null
    Promise.all([listProviderBrainOptions(api), agents]).then(
      ([models, agents]) => {
        const others = (agents ?? []).map(({ id, name, transport }) =>
          optionOf({ externalAgentId: id }, externalAgentOptionLabel(name, transport)),
        )
        const all = new Map([...models, ...others].toReversed().map((option) => [option.value, option]))
        if (!isOver) setOptions([...all.values()].toReversed())
      },
      () => {},
    )
    return () => {
      isOver = true
    }
  }, [api, engine, version])
  return options
}
