/** Taking a model: for a conversation, for the next one, or for all new ones. */
import { reloadModelCatalog } from '#renderer/composer/models/catalogStore.ts'
import { rememberRecentModel } from '#renderer/composer/models/list/recents.ts'
import type { ThreadSettingsHandle } from '#renderer/composer/models/useThreadSettings.ts'
import { modelChoice, rememberEffort } from '#renderer/foundation/engine/modelChoice.ts'
import { switchProvider } from '#renderer/foundation/engine/providerModels.ts'
import { isRouteSelectionStale, setThreadModelRoute } from '#renderer/foundation/engine/threadModel.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import { isModelUsable } from '#renderer/foundation/models/usable.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export function useModelActions(thread: ThreadSettingsHandle | null) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const person = useHost(({ state }) => state.account.person?.id ?? null)

  return {
    /** A text says why it wasn't taken. */
    async apply(model: CatalogModel, effort: string | null): Promise<boolean | string> {
      if (!isModelUsable(model)) return false
      if (!thread) {
        modelChoice.setPending(model, effort)
        return true
      }
      const { threadId } = thread
      const { kind, routeId } = model.provider
      const selection = model.route?.selection ?? null
      const answer = await setThreadModelRoute(api, threadId, { model: model.id, kind, routeId, selection })
      if (!answer || !isDone(answer)) {
        if (!isRouteSelectionStale(answer?.body)) return false
        void reloadModelCatalog(api)
        return translate('model.selection_changed')
      }
      thread.take({ model: model.id, provider: kind, providerId: routeId })
      rememberEffort(person, threadId, effort)
      rememberRecentModel(person, model.key)
      return true
    },

    async makeDefault(model: CatalogModel): Promise<boolean> {
      if (!isModelUsable(model)) return false
      const { kind, routeId } = model.provider
      const provider = { id: kind, model_provider_id: routeId }
      const result = await switchProvider(api, provider, model.id, model.route?.selection, folder)
      if (result.kind !== 'applied') return false
      modelChoice.forget()
      rememberRecentModel(person, model.key)
      return true
    },
  }
}
