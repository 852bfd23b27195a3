/** Taking a model: for a conversation, for the next one, or for all new ones. */
import { reloadModelCatalog } from '#renderer/composer/models/catalogStore.ts'
import { rememberRecentModel } from '#renderer/composer/models/list/recents.ts'
import type { ThreadSettingsHandle } from '#renderer/composer/models/useThreadSettings.ts'
import { modelChoice, rememberEffort } from '#renderer/foundation/engine/modelChoice.ts'
import { lacksDefault } from '#renderer/foundation/engine/lacksDefault.ts'
import { switchProvider } from '#renderer/foundation/engine/providerModels.ts'
import { isRouteSelectionStale, setThreadModelRoute } from '#renderer/foundation/engine/threadModel.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import { isModelUsable } from '#renderer/foundation/models/usable.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/**
 * `thread` decides which way `apply` goes. With null there is no conversation yet, so the choice
 * waits in `modelChoice`; otherwise the Engine must accept it for that conversation first.
 */
export function useModelActions(thread: ThreadSettingsHandle | null) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const person = useHost(({ state }) => state.account.person?.id ?? null)

  function switchTo({ id, provider: { kind, routeId }, route }: CatalogModel) {
    return switchProvider(api, { id: kind, model_provider_id: routeId }, id, route?.selection, folder)
  }

  /** Who chooses one for the first time means it for more than one conversation. */
  async function fillDefault(model: CatalogModel) {
    // The question comes before the switch, so picking a model for one conversation leaves a
    // default that is already set as it is.
    if (await lacksDefault(api)) await switchTo(model)
  }

  return {
    /** A text says why it wasn't taken. */
    async apply(model: CatalogModel, effort: string | null): Promise<boolean | string> {
      if (!isModelUsable(model)) return false
      if (!thread) {
        modelChoice.setPending(model, effort)
        // Nobody waits for this: `apply` answers true before the default is written, and a refusal
        // there doesn't change that answer.
        void fillDefault(model)
        return true
      }
      const { threadId } = thread
      const { kind, routeId } = model.provider
      const selection = model.route?.selection ?? null
      const answer = await setThreadModelRoute(api, threadId, { model: model.id, kind, routeId, selection })
      if (!answer || !isDone(answer)) {
        // Only a stale selection gets its own words, and the catalog is read again so that the
        // next pick has current routes. Other refusals give a plain false.
        if (!isRouteSelectionStale(answer?.body)) return false
        void reloadModelCatalog(api)
        return translate('model.selection_changed')
      }
      void fillDefault(model)
      // From here on the Engine has accepted the route. Taking it over any earlier would show a
      // model that the conversation might not have.
      thread.take({ model: model.id, provider: kind, providerId: routeId })
      rememberEffort(person, threadId, effort)
      rememberRecentModel(person, model.key)
      return true
    },

    async makeDefault(model: CatalogModel): Promise<boolean> {
      if (!isModelUsable(model)) return false
      const { kind } = await switchTo(model)
      if (kind !== 'applied') return false
      // Reached only after 'applied', so a refused switch leaves a waiting choice untouched.
      modelChoice.forget()
      rememberRecentModel(person, model.key)
      return true
    },
  }
}
