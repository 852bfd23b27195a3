/** Who can think for a specialist: a model of a connected provider, or a coding agent of another maker. */
import { useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { lenient, read, record, wordsOrNull } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { isUsableProvider, offeredModels, PlatformModelProvider } from '#renderer/composer/models/platformProviders.ts'
import { externalAgentsEnabled, listExternalAgents } from '#renderer/foundation/engine/externalAgents.ts'
import { loadProviderModels, providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { isProviderConnected, routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { loadProviders } from '#renderer/foundation/engine/providers.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { asPerson, askPlatform } from '#renderer/foundation/cloud/call.ts'
import { personIn } from '#renderer/vuzez/crew/sync.ts'

/**
 * An external agent goes before a model when both are set, see `crewBrainValue`. With neither, the
 * specialist has no choice of its own.
 */
export type Brain = Pick<VuzezIdentity, 'model' | 'providerId' | 'externalAgentId'>

/**
 * `value` stands for the whole choice in one string, and options with the same one are merged.
 */
export interface CrewBrainOption extends Brain {
  value: string
  label: string
}

/**
 * Gives 'acp:x' for the agent 'x', 'model:p:tern' for the model 'tern' of the provider 'p', and
 * 'model::tern' where no provider is known. Without agent and model it is empty.
 */
export const crewBrainValue = ({ model, providerId, externalAgentId }: Brain): string => {
  if (externalAgentId) return `acp:${externalAgentId}`
  return model ? `model:${providerId ?? ''}:${model}` : ''
}

/**
 * Whatever isn't 'cli' is shown as ACP, an unknown transport included.
 */
export const externalAgentOptionLabel = (name: string, transport: string | null | undefined): string =>
  `${name} (${transport === 'cli' ? 'CLI' : 'ACP'})`

/**
 * The value is derived from the same fields, so an option and a specialist that has chosen it
 * agree on the string.
 */
const optionOf = (brain: Brain, label: string): CrewBrainOption => ({ ...brain, label, value: crewBrainValue(brain) })

async function listProviderBrainOptions(host: EngineHost): Promise<CrewBrainOption[]> {
  const loaded = await loadProviders(host)
  const connected = loaded?.providers.filter((provider) => isProviderConnected(provider, loaded.current)) ?? []
  // Providers are asked at the same time, and `Promise.all` keeps their order. If one request
  // rejects, the whole list does.
  const options = connected.map(async (provider) => {
    const list = await loadProviderModels(host, provider.id, false, { route: provider.model_provider_id })
    const ids = list?.models.map(({ id }) => id) ?? []
    // The default model stands in when no models are listed. A provider with neither adds no
    // option.
    const usual = ids.length === 0 && provider.default_model ? [provider.default_model] : ids
    const name = providerDisplayName(provider)
    return usual.map((model) => optionOf({ model, providerId: routeIdOf(provider) }, `${model} (${name})`))
  })
  return (await Promise.all(options)).flat()
}

/**
 * An entry that doesn't fit becomes one with two nulls instead of spoiling the whole array, and is
 * dropped later.
 */
const AccountModels = record(() => ({
  models: z.array(record(() => ({ id: wordsOrNull, model: wordsOrNull })).catch({ id: null, model: null })).optional(),
  providers: lenient(PlatformModelProvider).optional(),
}))

/**
 * Counted before entries without a model are dropped, so those use up places too.
 */
const mostOfAccount = 12

/** Models that the person's account can use. Some platforms name them, others only whoever serves them. */
async function listAccountModels(host: Pick<HostApi, 'request'>, person: string): Promise<CrewBrainOption[]> {
  const answer = await askPlatform(host, 'GET', '/api/model-providers', asPerson(person))
  // No answer, a refused one and an unreadable one all end as an empty body, and so as no options.
  const body = (answer && isDone(answer) && read(AccountModels, answer.body)) || {}
  const served = () => body.providers?.filter(isUsableProvider).flatMap(offeredModels) ?? []
  // A `models` list goes first even when it is empty; providers are looked at when the list is
  // absent.
  const models = body.models?.map(({ id, model }) => id ?? model) ?? served()
  return models.slice(0, mostOfAccount).flatMap((model) => (model ? optionOf({ model }, model) : []))
}

/** Empty until it is known what there is. */
export function useCrewBrainOptions(): readonly CrewBrainOption[] {
  const api = useHost(({ api }) => api)
  const engine = useHost(({ state }) => state.engine.state)
  const version = useHost(({ state }) => state.engine.version)
  const person = useHost(({ state }) => personIn(state))
  const [options, setOptions] = useState<readonly CrewBrainOption[]>([])

  useEffect(() => {
    // Set once the effect is cleaned up, so that a late answer for an earlier person or engine
    // version is ignored.
    let isOver = false
    const isReady = engine === 'ready'
    const agents = isReady && externalAgentsEnabled() ? listExternalAgents(api, version) : null
    const models = isReady ? listProviderBrainOptions(api) : []
    // Doesn't wait for the engine: the models of an account show while it is still starting.
    const theirs = person === null ? [] : listAccountModels(api, person)
    // All three lists arrive together. If one of them rejects, the options stay as they were.
    Promise.all([models, agents, theirs]).then(
      ([models, agents, theirs]) => {
        const others = (agents ?? []).map(({ id, name, transport }) =>
          optionOf({ externalAgentId: id }, externalAgentOptionLabel(name, transport)),
        )
        // A `Map` keeps the place of a key's first entry and the value of its last. Reversing
        // before and after turns this round: for heron (first), tern, heron (second), the result
        // is tern, then the first heron with its label.
        const all = new Map([...models, ...others, ...theirs].toReversed().map((option) => [option.value, option]))
        if (!isOver) setOptions([...all.values()].toReversed())
      },
      () => {},
    )
    return () => {
      isOver = true
    }
  }, [api, engine, version, person])
  return options
}
