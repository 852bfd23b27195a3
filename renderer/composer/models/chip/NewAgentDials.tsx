/** What can be set on the agent program that the next conversation begins with. */
import { type ReactNode, useEffect } from 'react'
import { useAgentOptions } from '#renderer/composer/models/useAgentOptions.ts'
import {
  cachedThoughtLevels,
  hasCachedThoughtLevels,
  useAgentOptionsVersion,
} from '#renderer/foundation/engine/agentOptions.ts'
import { type ChosenAgentName, modelChoice, useModelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { AgentDials, OptionsProblem } from './AgentMenus.tsx'

export function NewAgentDials({ agent, isOnTop }: { agent: ChosenAgentName; isOnTop(): boolean }): ReactNode {
  const toasts = useToastManager()
  // The open workspace goes first, then the scratch folder; null when there is neither.
  const folder = useHost(({ state }) => state.workspace ?? state.scratchFolder ?? null)
  const model = useModelChoice((choice) => choice.agentModel())
  const thoughtLevel = useModelChoice((choice) => choice.agentThoughtLevel())
  const [options, retry] = useAgentOptions(agent.id, folder)

  // What it no longer offers would only be refused with the message.
  const offered = options !== 'loading' && options?.kind === 'offered' ? options.model : null
  // Needs an actual offer and an actual choice. While options load, or when no model was chosen,
  // nothing can be out of date.
  const isGone = offered !== null && model !== null && !offered.choices.some(({ value }) => value === model)
  // Clearing the model makes isGone false on the next render, so the toast comes once per dropped
  // model and still names it.
  useEffect(() => {
    if (!isGone) return
    modelChoice.setAgentModel(null)
    toasts.add({ title: translateLive('agent.options.stale', { name: model }) })
  }, [isGone, model, toasts])

  // Levels belong to a model, so what counts is what was offered with this one.
  useAgentOptionsVersion()
  const usedModel = model ?? offered?.current ?? null
  // Waits until a stale model is dropped, since the level would otherwise be judged by the wrong
  // model. Levels not cached yet prove nothing, but a cached answer of none does: the optional
  // chain gives undefined, and its negation drops the level.
  const isLevelGone =
    offered !== null &&
    !isGone &&
    thoughtLevel !== null &&
    hasCachedThoughtLevels(agent.id, usedModel) &&
    !cachedThoughtLevels(agent.id, usedModel)?.choices.some(({ value }) => value === thoughtLevel)
  useEffect(() => {
    if (isLevelGone) modelChoice.setAgentThoughtLevel(null)
  }, [isLevelGone])

  // Draws nothing while the options are unknown; the effects above have to come before this
  // return, as hooks must run in each render.
  if (options === 'loading' || options === null) return null
  // A refusal shows its own message and code; without a code, or for another kind, the kind stands
  // in.
  if (options.kind !== 'offered') {
    const isRefused = options.kind === 'refused'
    return (
      <OptionsProblem
        message={isRefused ? options.message : null}
        code={(isRefused && options.code) || options.kind}
        onRetry={retry}
      />
    )
  }
  return (
    <AgentDials
      agent={{ id: agent.id, model, thoughtLevel }}
      folder={folder}
      isOnTop={isOnTop}
      onModel={(next) => modelChoice.setAgentModel(next)}
      onLevel={(next) => modelChoice.setAgentThoughtLevel(next)}
    />
  )
}
