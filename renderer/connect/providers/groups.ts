/** Providers as the list shows them: several forms of one under its name, and what is likely wanted first. */
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { compactSearchText } from '#renderer/foundation/engine/names.ts'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import {
  isProviderConnected,
  isProviderShown,
  routeIdOf,
  splitProviderName,
} from '#renderer/foundation/engine/providerRules.ts'
import { agentOrder, PRIMARY_PROVIDERS, providerOrder } from '#renderer/foundation/models/order.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export interface ProviderGroup {
  name: string
  members: EngineProvider[]
}

/** One group for each base name, in the order of their first members. */
export function groupProviders(providers: readonly EngineProvider[]): ProviderGroup[] {
  const groups = new Map<string, ProviderGroup>()
  for (const provider of providers) {
    const { base: name } = splitProviderName(provider)
    const group = groups.get(name)
    if (group) group.members.push(provider)
    else groups.set(name, { name, members: [provider] })
  }
  return [...groups.values()]
}

// Variants of one provider -----------------------------------------------------------------------------------------------

const isAnthropicApi = (provider: EngineProvider) =>
  splitProviderName(provider).detail?.includes('Anthropic API') ?? false

/** It is one provider that can be reached in two ways, and a key is for one of them. */
export const isReachedInTwoWays = ({ members }: ProviderGroup): boolean =>
  members.length === 2 && members.some(isAnthropicApi)

export function variantLabel(provider: EngineProvider, { members }: ProviderGroup): string {
  const { detail } = splitProviderName(provider)
  if (!members.some(isAnthropicApi)) return detail ?? providerDisplayName(provider)
  if (isAnthropicApi(provider)) return detail!
  const plan = detail ?? (routeIdOf(provider).includes('token-plan') ? 'Token Plan' : null)
  return [plan, translate('connect.api.openai')].filter(Boolean).join(', ')
}

// The list ---------------------------------------------------------------------------------------------------------------

export const SUGGESTED_PROVIDERS = [...PRIMARY_PROVIDERS, 'ollama', 'lmstudio', 'openai-codex']

/** Its place among the suggestions; -1 for none. A further entry of a kind isn't what was meant. */
export function suggestedRank({ members }: ProviderGroup): number {
  const own = members.filter((provider) => routeIdOf(provider) === provider.id).map(({ id }) => id)
  return SUGGESTED_PROVIDERS.findIndex((id) => own.includes(id))
}

/** People look for models, and for makers under older names. */
const aliases: [ids: string[], words: string][] = [
  [['anthropic'], 'claude'],
  [['openai'], 'gpt chatgpt'],
  [['openai-codex'], 'gpt chatgpt codex'],
  [['google'], 'gemini'],
  [['xai'], 'grok xai'],
  [['moonshot', 'kimi'], 'kimi moonshot'],
  [['zhipu', 'zai', 'z-ai'], 'glm zhipu zai'],
  [['dashscope', 'alibaba', 'qwen'], 'qwen alibaba dashscope'],
]

const aliasesOf = (id: string) => aliases.find(([ids]) => ids.includes(id.toLowerCase()))?.[1]

export function providerSearchText(provider: EngineProvider): string {
  const route = routeIdOf(provider)
  const words = [provider.id, route, provider.default_model, aliasesOf(provider.id), aliasesOf(route)]
  return [providerDisplayName(provider), ...words].filter(Boolean).join(' ')
}

/** An empty search finds everything. */
export const finds = (search: string, text: string): boolean =>
  compactSearchText(text).includes(compactSearchText(search))

export interface ProviderSections {
  connected: ProviderGroup[]
  suggested: ProviderGroup[]
  others: ProviderGroup[]
}

export function providerSections(
  providers: readonly EngineProvider[],
  current: string | null,
  search: string,
): ProviderSections {
  const name = providerDisplayName
  const sorted = providers
    .filter(isProviderShown)
    .toSorted((a, b) => providerOrder(a.id) - providerOrder(b.id) || name(a).localeCompare(name(b)))
  const isConnected = ({ members }: ProviderGroup) => members.some((one) => isProviderConnected(one, current))
  if (compactSearchText(search)) {
    // Who looks for one of several forms finds that very one.
    const found = sorted
      .filter((provider) => finds(search, providerSearchText(provider)))
      .map((provider) => ({ name: name(provider), members: [provider] }))
    return {
      connected: found.filter(isConnected),
      suggested: [],
      others: found.filter((group) => !isConnected(group)),
    }
  }
  const groups = groupProviders(sorted)
  const rest = groups.filter((group) => !isConnected(group))
  return {
    connected: groups.filter(isConnected),
    suggested: rest
      .filter((group) => suggestedRank(group) >= 0)
      .toSorted((a, b) => suggestedRank(a) - suggestedRank(b)),
    others: rest.filter((group) => suggestedRank(group) < 0),
  }
}

const agentWords: Record<string, string> = { codex: 'openai chatgpt', antigravity: 'google gemini' }

/** Those that can work come first. */
export const listedAgents = (agents: readonly ExternalAgent[], search: string): ExternalAgent[] =>
  agents
    .filter(({ id, name }) => finds(search, [name, id, agentWords[id]].join(' ')))
    .toSorted(
      (a, b) =>
        Number(b.runnable) - Number(a.runnable) || agentOrder(a.id) - agentOrder(b.id) || a.name.localeCompare(b.name),
    )
