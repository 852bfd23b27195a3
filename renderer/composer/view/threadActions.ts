/** What the person does with the open conversation as a whole. Each action says by itself when it fails. */
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import {
  isRouteSelectionStale,
  patchThreadSettings,
  setThreadModelRoute,
} from '#renderer/foundation/engine/threadModel.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import type { AppActions } from '#renderer/foundation/state/window/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { archiveThread, makeRoom, patchThread } from '#renderer/foundation/threadActions/changes.ts'
import { leaveAsDraft } from '#renderer/foundation/threadActions/fillComposer.ts'
import {
  editFrom,
  forkAt,
  forkThread,
  freshStart,
  type NewThreadRef,
  newThreadOf,
} from '#renderer/foundation/threadActions/newThreads.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { reloadModelCatalog } from '#renderer/composer/models/catalogStore.ts'
import { rememberRecentModel } from '#renderer/composer/models/list/recents.ts'

export interface ThreadActionNeeds {
  api: HostApi
  app: Pick<AppActions, 'open' | 'startNew' | 'refresh'>
  person: string | null
  threadId: string
  /** Another one once the window has gone elsewhere. */
  place(): string
  toast(text: string, undo?: () => void): void
}

export type ThreadActions = ReturnType<typeof createThreadActions>

export function createThreadActions({ api, app, person, threadId, place, toast }: ThreadActionNeeds) {
  /** One that takes a turn back is under way: a second would make a second conversation. */
  const mutating = createStore(() => false)
  const say = (key: TextKey) => toast(translate(key))

  async function guarded(act: () => Promise<boolean>): Promise<boolean> {
    if (mutating.getState()) return false
    mutating.setState(true)
    return act().finally(() => mutating.setState(false))
  }

  /** The retried message is sent already, so its text doesn't belong in the composer. */
  const retried = async (settings: object = {}) => {
    const operationKey = newOperationKey()
    const body = { depth: 0, operation_key: operationKey, ...settings }
    const told = await ask(api, 'POST /v1/threads/{id}/retry', { params: { id: threadId }, body, operationKey })
    const made = newThreadOf(told)
    return made && { ...made, text: null, record: told.kind === 'done' ? told.body?.thread : null }
  }

  /** Whoever has gone elsewhere meanwhile isn't called back. */
  async function goOnIn(making: Promise<NewThreadRef | null>, failure: TextKey): Promise<boolean> {
    const before = place()
    const made = await making
    if (!made) {
      say(failure)
      return false
    }
    leaveAsDraft(person, made)
    await app.refresh()
    if (place() === before) app.open(made.id)
    return true
  }

  /** The copy is at work as soon as it is made, so the model goes with the question. Not every Engine heeds it there. */
  async function retriedWith(model: CatalogModel) {
    const { kind, routeId } = model.provider
    const effort = effortWith(model)
    const fields = { model: model.id, model_provider: kind, model_provider_id: routeId }
    const made = await retried({ ...fields, ...(effort && { reasoning_effort: effort }) })
    if (!made) return null
    const { record } = made
    // The very way to a model can only be set afterwards.
    const isHeeded =
      !model.route?.selection &&
      record?.model === model.id &&
      record.model_provider === kind &&
      (record.model_provider_id || null) === (routeId || null)
    if (isHeeded) remember(made.id, model)
    else await giveModel(made.id, model)
    return made
  }

  const effortWith = ({ levels }: CatalogModel) => {
    const remembered = modelChoice.effort(person, threadId)
    return levels?.find((level) => level === remembered) ?? null
  }

  function remember(thread: string, model: CatalogModel) {
    modelChoice.setEffort(person, thread, effortWith(model))
    rememberRecentModel(person, model.key)
  }

  async function giveModel(thread: string, model: CatalogModel) {
    const { id, provider, route } = model
    const { kind, routeId } = provider
    const selection = route?.selection ?? null
    const answer = await setThreadModelRoute(api, thread, { model: id, kind, routeId, selection })
    if (!answer || !isDone(answer)) {
      const isStale = isRouteSelectionStale(answer?.body)
      if (isStale) void reloadModelCatalog(api, true)
      return say(isStale ? 'model.selection_changed' : 'model.apply_failed')
    }
    const effort = effortWith(model)
    if (effort) await patchThreadSettings(api, thread, { reasoning_effort: effort })
    remember(thread, model)
  }

  async function bringBack() {
    const before = place()
    if (!(await patchThread(api, threadId, { archived: false }))) return say('actions.not_done')
    announce(translate('sessions.unarchived'))
    // Whoever is in it had it listed before too: nothing else tells the archive.
    await Promise.all([app.refresh(), threadSummaries(api).reload()])
    if (place() === before) app.open(threadId)
  }

  return {
    mutating,
    forkAll: () => goOnIn(forkThread(api, threadId), 'sessions.not_done'),
    startFresh: () => goOnIn(freshStart(api, threadId), 'sessions.not_done'),
    forkAt: (turn: string) => goOnIn(forkAt(api, threadId, turn), 'actions.not_done'),
    editFrom: (turn: string) => guarded(() => goOnIn(editFrom(api, threadId, turn), 'sessions.not_done')),
    retry: () => guarded(() => goOnIn(retried(), 'actions.not_done')),

    /** Where the model can't be set, the copy is opened all the same: it is at work already. */
    retryWithModel: (model: CatalogModel) => guarded(() => goOnIn(retriedWith(model), 'actions.not_done')),

    async makeRoom() {
      if (!(await makeRoom(api, threadId))) say('sessions.not_done')
    },

    async archive() {
      const before = place()
      const problem = await archiveThread(api, threadId)
      if (problem) return say(problem === 'working' ? 'sessions.kept_working' : 'actions.not_done')
      if (place() === before) app.startNew()
      toast(translate('toast.archived'), () => void bringBack())
      await app.refresh()
    },
    bringBack,
  }
}
