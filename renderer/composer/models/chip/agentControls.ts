/** What can be set on an agent program: which of its models, and how hard it thinks. */
import { useEffect } from 'react'
import type { AgentChoice } from '#core/engine/externalAgents.ts'
import {
  type AgentChoices,
  cachedAgentModels,
  cachedThoughtLevels,
  hasCachedAgentModels,
  hasCachedThoughtLevels,
  loadExternalAgentOptions,
  thoughtLevelName,
  useAgentOptionsVersion,
} from '#renderer/foundation/engine/agentOptions.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

export interface AgentControl {
  current: string
  choices: readonly AgentChoice[]
}

/** Shows also what is in use and not offered any more. Null where there is nothing to choose. */
function controlOf(
  offer: AgentChoices | null,
  chosen: string | null | undefined,
  nameOf: (value: string) => string | null,
): AgentControl | null {
  const offered = offer?.choices ?? []
  const current = chosen ?? offer?.current ?? offered[0]?.value
  if (!current) return null
  const isOffered = offered.some(({ value }) => value === current)
  return {
    current,
    choices: isOffered ? offered : [{ value: current, name: nameOf(current) ?? current }, ...offered],
  }
}

export interface ChosenControls {
  id: string
  model?: string | null | undefined
  thoughtLevel?: string | null | undefined
}

/**
 * Agents take a while to say what they offer, so what they said last is shown at once; they are asked again when a menu
 * opens.
 */
export function useAgentControls({ id, model = null, thoughtLevel = null }: ChosenControls, folder: string | null) {
  const api = useHost(({ api }) => api)
  useAgentOptionsVersion()
  const models = cachedAgentModels(id)
  const usedModel = model ?? models?.current ?? null
  const levels = cachedThoughtLevels(id, usedModel)
  const hasNoLevels = levels === null && hasCachedThoughtLevels(id, usedModel)

  // Where nothing was chosen there is nothing to name, and the agent isn't started only to be asked.
  const lacksModels = model !== null && !hasCachedAgentModels(id)
  const lacksLevels = (model ?? thoughtLevel) !== null && !hasCachedThoughtLevels(id, usedModel)
  useEffect(() => {
    if (!folder) return
    if (lacksModels) void loadExternalAgentOptions(api, id, folder)
    if (lacksLevels) void loadExternalAgentOptions(api, id, folder, model)
  }, [api, id, folder, model, lacksModels, lacksLevels])

  return {
    models: controlOf(models, model, () => null),
    levels: hasNoLevels ? null : controlOf(levels, thoughtLevel, (level) => thoughtLevelName(id, level, usedModel)),
    ask() {
      if (!folder) return
      void loadExternalAgentOptions(api, id, folder)
      if (model) void loadExternalAgentOptions(api, id, folder, model)
    },
  }
}
