/** The first message of a conversation that was just made, and the way back when it isn't taken. */
import type { StoreApi } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { MessageImage } from '#core/records/images.ts'
import { carryUnseen, outboxOf } from '#renderer/composer/sending/outboxes.ts'
import { modelChoice, type PendingModelSelection } from '#renderer/foundation/engine/modelChoice.ts'
import { sendCloudDraft } from '#renderer/foundation/kept/cloudDraft.ts'
import type { ComposerProblem, ComposerResult, PreparedDraft } from '#renderer/foundation/kept/draft.ts'
import { composerOutcome, type DraftState, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { firstTurn, handBack } from '#renderer/foundation/kept/handOver.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import type { SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { deleteThread } from '#renderer/foundation/threadActions/changes.ts'
import { noteBegun } from '#renderer/shell/stores/begun.ts'
import { takePanesAlong, workPaneScopeKey } from '#renderer/shell/stores/workPane.ts'
import type { CloudModel } from './slots.ts'

export interface WindowStores {
  api: HostApi
  host: StoreApi<HostView>
  app: StoreApi<AppState>
  registry: SessionRoster
}

export interface FirstMessage {
  prompt: string
  images: MessageImage[]
  draft: PreparedDraft
  /** Whether the person still waits where they have sent it. */
  isAwaited(): boolean
}

export interface Handover extends FirstMessage {
  person: string | null
  folder: string | null
  /** Both name the draft on the home page. */
  draftKey: string
  scope: string
  /** Chosen for this conversation alone. */
  chosenModel: PendingModelSelection | null
  isSameAccount(): Promise<boolean>
}

export const failure = (message?: string | null): ComposerProblem => ({
  kind: 'error',
  message: message ?? translate('actions.not_done'),
})

/** What was said in a call follows the draft. The message doesn't depend on it. */
async function moveVoice(api: HostApi, handover: Handover, from: string, to: string) {
  if (!('voiceCall' in api)) return
  const { person: account, folder: workspace, draftKey } = handover
  const place = (composerKey: string) => {
    return { account, workspace, composerKey, threadId: composerKey === draftKey ? null : composerKey }
  }
  await import('#renderer/shell/voice/history.ts')
    .then(({ moveVoiceHistory }) => moveVoiceHistory(place(from), place(to)))
    .catch(() => {})
}

/** Whatever is open beside the conversation goes along. */
function withPanes({ host, app, registry }: WindowStores, go: () => void) {
  const scope = () => {
    const { activeId, readThread } = app.getState()
    return workPaneScopeKey(host.getState().state, { activeId, readThread }, registry.get(activeId)?.meta)
  }
  const from = scope()
  go()
  takePanesAlong(from, scope())
}

export async function sendIntoThread(
  stores: WindowStores,
  handover: Handover,
  threadId: string,
  model?: CloudModel,
): Promise<ComposerResult> {
  const { api, host, app, registry } = stores
  const { prompt, images, draft, person, isSameAccount, isAwaited } = handover
  const listed = registry.get(threadId)
  // The draft stays where the person finds it while its conversation isn't one of this window.
  if (!listed) return failure()

  /** Whoever has gone elsewhere stays there, and so does what they were writing; but not what they had finished. */
  function arrive(leaves: DraftState['leaves']) {
    model?.arrived()
    if (isAwaited()) {
      noteBegun(threadId)
      withPanes(stores, () => app.getState().open(threadId))
    }
    const { activeId } = app.getState()
    return activeId === threadId || (activeId !== null && leaves !== null)
  }

  async function deliver() {
    const entry = registry.get(threadId)
    if (!entry || !(await isSameAccount())) return failure()
    const { meta, conv } = entry
    const { route, effort } = model ?? {}
    await moveVoice(api, handover, handover.draftKey, threadId)
    if (model && !meta.membershipRevision) {
      const problem = await model.keyProblem(conv.commands)
      if (problem || !(await isSameAccount())) return failure(problem)
    }
    if (meta.conversationId) return sendCloudDraft(api, person, threadId, conv.commands, prompt, draft, effort, route)
    const outbox = outboxOf(registry, host, entry)
    await outbox.nameFiles(draft)
    // The model that the conversation was made with brings its own effort.
    return composerOutcome(await outbox.deliver({ text: prompt, images, key: draft.operationKey }, null))
  }
  carryUnseen(registry, host, listed)
  return firstTurn(handover.scope, draftScope(person, threadId), draft, deliver, arrive)
}

/** Takes away a conversation in which nothing was said, and gives its draft back to the home page. */
export async function undoNewThread(
  stores: WindowStores,
  handover: Handover,
  threadId: string,
  problem: ComposerProblem,
): Promise<void> {
  const { api, app, registry } = stores
  const state = registry.get(threadId)?.conv.store.getState()
  if (!state || state.activeTurnId !== null || state.turns.size > 0) return
  const status = await deleteThread(api, threadId)
  if (status === null || status < 200 || status > 299) return
  if (handover.chosenModel) modelChoice.restorePending(handover.chosenModel)
  await moveVoice(api, handover, threadId, handover.draftKey)

  // The person may have gone on writing, in either place, and may do so at this moment.
  const { startNew, refresh } = app.getState()
  const goBack = () => app.getState().activeId === threadId && withPanes(stores, startNew)
  await handBack(draftScope(handover.person, threadId), handover.scope, handover.draft, problem, goBack)
  await refresh()
}
