/** The picker as the chip opens it, with all that the person has kept about models. */
import { type ReactNode, useMemo } from 'react'
import type { CatalogState } from '#renderer/composer/models/createCatalogStore.ts'
import { togglePinnedModel, useModelPreferences } from '#renderer/composer/models/list/preferences.ts'
import { useRecentModels } from '#renderer/composer/models/list/recents.ts'
import { agentModelValue, agentValue } from '#renderer/composer/models/list/rows.ts'
import { ModelPicker } from '#renderer/composer/models/picker/ModelPicker.tsx'
import type { ModelPickerProps } from '#renderer/composer/models/picker/types.ts'
import type { ThreadSettingsHandle } from '#renderer/composer/models/useThreadSettings.ts'
import { cachedAgentModels, useAgentOptionsVersion } from '#renderer/foundation/engine/agentOptions.ts'
import { type ChosenAgentName, modelChoice, useModelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { type CatalogModel, modelKey, type ModelCatalog, providerKey } from '#renderer/foundation/models/records.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { RunnableAgent } from '#renderer/foundation/state/summaries/runnableAgents.ts'
import { useChosenEffort } from './ModelThinking.tsx'
import { useModelActions } from './useModelActions.ts'

interface ChipPickerProps extends Pick<ModelPickerProps, 'open' | 'onOpenChange' | 'onRefresh' | 'onConnect'> {
  thread: ThreadSettingsHandle | null
  listed: CatalogState
  model: CatalogModel | null
  runnable: readonly RunnableAgent[]
  /** Chosen for the next conversation. */
  agent: ChosenAgentName | null
}

/**
 * Brings together the catalog, the person's pins and hidden models, and the choices kept in
 * modelChoice, and passes them to ModelPicker as plain props. What is picked flows back through
 * callbacks: models go through useModelActions, while agents and their models are written straight
 * to modelChoice. The dialog's own props pass through untouched.
 */
export function ChipPicker({ thread, listed, model, runnable, agent, ...dialog }: ChipPickerProps): ReactNode {
  // Null when nobody is signed in; preferences, recents and pin changes are all looked up under
  // this same value, so they have to agree on it.
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const { pinnedOrder, hiddenModels, hiddenProviders } = useModelPreferences(person)
  const recents = useRecentModels(person)
  const currentEffort = useChosenEffort(thread?.threadId ?? null)
  const agentModels = useAgentModels(runnable)
  const chosenModel = useModelChoice((choice) => choice.agentModel())
  const { apply, makeDefault } = useModelActions(thread)
  const { catalog, loading, failed } = listed
  // With an agent chosen, the default key points at that agent's row and the catalog's defaults
  // are not consulted. Without one it comes from the catalog, and is null until that has loaded.
  // The active provider follows the shown model first, then the catalog.
  return (
    <ModelPicker
      {...dialog}
      {...{ catalog, loading, failed, recents, hiddenModels, hiddenProviders, currentEffort, agentModels }}
      current={model}
      activeProvider={model?.provider.key ?? catalog?.activeProvider ?? null}
      defaultKey={agent ? agentRow(agent.id, chosenModel) : catalog && defaultRow(catalog)}
      pinned={pinnedOrder}
      onTogglePin={({ key }) => togglePinnedModel(person, key)}
      onApply={apply}
      onSetDefault={makeDefault}
      agents={runnable}
      currentAgent={agent && { ...agent, version: agent.version ?? null }}
      currentAgentModel={agent && (chosenModel ?? cachedAgentModels(agent.id)?.current ?? null)}
      onAgent={(chosen) => modelChoice.setAgent(chosen)}
      onAgentModel={(chosen, own) => modelChoice.selectAgentModel(chosen, own)}
    />
  )
}

/**
 * An agent without a chosen model, null or empty, is marked by its own row instead of by one of
 * its models' rows.
 */
const agentRow = (id: string, model: string | null) => (model ? agentModelValue(id, model) : agentValue(id))

/**
 * A key needs both the model and the provider kind; if either is missing, no row is marked as
 * default. The route is handed on as it is.
 */
function defaultRow({ defaults: { model, providerKind, providerRoute } }: ModelCatalog): string | null {
  return model && providerKind ? modelKey(providerKey(providerKind, providerRoute), model) : null
}

/** What the agents said last that they offer. */
function useAgentModels(agents: readonly RunnableAgent[]) {
  // The cache lives outside React, so this number is what tells the memo to read it again. Without
  // it the map would stay as first built while the agents array is the same. Agents with nothing
  // cached get no entry.
  const version = useAgentOptionsVersion()
  // biome-ignore lint/correctness/useExhaustiveDependencies: they are read from what is kept
  return useMemo(
    () => new Map(agents.flatMap(({ id }) => (cachedAgentModels(id) ? [[id, cachedAgentModels(id)!.choices]] : []))),
    [agents, version],
  )
}
