/** Makes a model the one that a conversation, or the next one, works with. */
import type { EngineModel } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { lacksDefault } from '#renderer/foundation/engine/lacksDefault.ts'
import { switchProvider } from '#renderer/foundation/engine/providerModels.ts'
import { isRouteSelectionStale, setThreadModelRoute } from '#renderer/foundation/engine/threadModel.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** `text`: in the Engine's words, and its list of models has changed. */
export type ChoiceProblem = { text: string } | { text: null }

/** Null when the model was chosen. */
export async function chooseModel(
  api: EngineHost,
  provider: EngineProvider,
  { id: model, route }: EngineModel,
  threadId: string | undefined,
): Promise<ChoiceProblem | null> {
  const selection = route?.selection ?? null
  if (!threadId || (await lacksDefault(api))) {
    const result = await switchProvider(api, provider, model, selection)
    if (result.kind === 'unchanged' && result.message) return { text: result.message }
    if (result.kind !== 'applied') return { text: null }
  }
  if (!threadId) return null
  const { id: kind, model_provider_id: routeId = null } = provider
  const answer = await setThreadModelRoute(api, threadId, { model, kind, routeId, selection })
  if (answer && isDone(answer)) return null
  const isStale = answer?.status === 409 && isRouteSelectionStale(answer.body)
  return { text: isStale ? translate('model.selection_changed') : null }
}
