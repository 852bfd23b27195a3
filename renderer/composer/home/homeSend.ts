/** From a message on the home page to a conversation: whether one may begin, and making it. */
import { pause, systemClock } from '#core/clock.ts'
import type { MessageImage } from '#core/records/images.ts'
import { permissionChoicesMade } from '#renderer/composer/permissions/choices.ts'
import { isImage } from '#renderer/foundation/attachments/items.ts'
import { loadExternalAgentOptions } from '#renderer/foundation/engine/agentOptions.ts'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { type ComposerResult, draftScope, type PreparedDraft } from '#renderer/foundation/kept/drafts.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ConnectHost } from '#renderer/shell/slots.ts'
import {
  type FirstMessage,
  failure,
  type Handover,
  sendIntoThread,
  undoNewThread,
  type WindowStores,
} from './firstTurn.ts'
import { type HomeFacts, homeDraftKey, homeObjection, homePageState, isPlaceGone, isUnplaced } from './pageState.ts'
import { type HomeProject, startInCloud } from './slots.ts'

export type HomeSend = (prompt: string, images: MessageImage[], draft: PreparedDraft) => Promise<ComposerResult>

interface Page extends HomeFacts {
  mode: string | undefined
  project: HomeProject | undefined
}

export interface HomeSendNeeds extends WindowStores {
  /** The page as it is now; any wait can change it. */
  look(): Page
}

const pollMs = 250
const polls = 60

export async function homeSend(needs: HomeSendNeeds, message: FirstMessage): Promise<ComposerResult> {
  const page = needs.look()
  if (isPlaceGone(page.start)) return failure(translate('web.choose_computer'))
  if (page.start.environment) return sendInCloud(needs, page, message)

  const state = homePageState(page)
  if (state === 'ready') return sendHere(needs, page, message)
  if (state === 'no_folder') return sendWithoutFolder(needs, page, message)
  if (state === 'no_model' && isFilled(ConnectHost)) openConnect()
  return failure(homeObjection(state, page))
}

/** Everything about this send that must stay the same from its beginning to its end. */
function beginHandover({ api }: WindowStores, { host, start, project }: Page, message: FirstMessage): Handover {
  const { person, incarnation } = host.account
  const draftKey = homeDraftKey(host, start, project)
  return {
    ...message,
    person: person?.id ?? null,
    folder: host.workspace,
    draftKey,
    scope: draftScope(person?.id ?? null, draftKey),
    chosenModel: modelChoice.pending(),
    async isSameAccount() {
      const now = await api.state().catch(() => null)
      if (!now || now.account.person?.id !== person?.id) return false
      return !start.environment || now.account.incarnation === incarnation
    },
  }
}

async function sendHere(needs: HomeSendNeeds, page: Page, message: FirstMessage): Promise<ComposerResult> {
  const handover = beginHandover(needs, page, message)
  const objection = await agentObjection(needs, handover)
  if (objection) return failure(objection)
  // Who turns the dial and sends at once means the rights that they have just chosen.
  if (!(await permissionChoicesMade(null))) return { kind: 'error', message: null }
  // The folder that was trusted is the one in which the conversation begins.
  if (!(await handover.isSameAccount()) || needs.look().host.workspace !== handover.folder) return failure()

  let refusal: string | null = null
  const id = await needs.app.getState().create(
    // The same draft never makes a second conversation, however often it is sent.
    `${message.draft.operationKey}-thread`,
    (why) => (refusal = why),
    modelChoice.agent() ? undefined : page.mode,
  )
  if (id === null || !(await handover.isSameAccount())) return failure(refusal)

  const result = await sendIntoThread(needs, handover, id)
  if (result.kind === 'error' && !result.retry) await undoNewThread(needs, handover, id, result)
  return result
}

/** Why the chosen external agent can't take this message; null when it can, or none is chosen. */
async function agentObjection({ api }: WindowStores, { draft, folder }: Handover): Promise<string | null> {
  const agent = modelChoice.agent()
  if (!agent) return null
  if (draft.items.some(isImage)) return translate('composer.attachments_agent')
  if (!agent.model || !folder) return null
  const options = await loadExternalAgentOptions(api, agent.id, folder)
  if (options.kind !== 'offered' || options.model?.choices.some(({ value }) => value === agent.model)) return null
  modelChoice.setAgentModel(null)
  return translate('agent.options.stale', { name: agent.model })
}

/** Who writes without choosing a folder works in the scratch folder. */
async function sendWithoutFolder(needs: HomeSendNeeds, page: Page, message: FirstMessage): Promise<ComposerResult> {
  const { api, look } = needs
  const { scratchFolder } = page.host
  if (!HOST_CAN.folders || !scratchFolder) {
    if (HOST_CAN.folders) api.chooseFolder().catch(() => {})
    return failure(homeObjection('no_folder', page))
  }
  const { isSameAccount } = beginHandover(needs, page, message)
  if (!(await api.openFolder(scratchFolder).catch(() => false))) return failure()

  for (let waited = 0; waited < polls; ) {
    await pause(systemClock, pollMs)
    const now = look()
    // Whoever has chosen a place meanwhile didn't ask for this message to be sent there.
    if (!isUnplaced(now.host, now.start, now.project)) return failure(translate('outcome.not_sent'))
    const state = homePageState(now)
    if (state !== 'no_folder' && state !== 'loading') {
      return (await isSameAccount()) ? homeSend(needs, message) : failure()
    }
    // An Engine that is still starting has a time limit of its own.
    if (state === 'no_folder' || now.host.engine.state !== 'starting') waited++
  }
  return failure()
}

function sendInCloud(needs: HomeSendNeeds, page: Page, message: FirstMessage) {
  const { start, project, host } = page
  if (!host.account.person || !host.account.incarnation) return failure()
  const handover = beginHandover(needs, page, message)
  const { draft, scope, isSameAccount } = handover
  const { adopt, waiting } = needs.app.getState()
  const isAwaited = waiting()
  return startInCloud({
    start,
    project,
    draft,
    scope,
    isSameAccount,
    sendInto: (id, model) => sendIntoThread(needs, handover, adopt(id, isAwaited()), model),
  })
}
