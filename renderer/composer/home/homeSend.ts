/** From a message on the home page to a conversation: whether one may begin, and making it. */
import { pause, systemClock } from '#core/clock.ts'
import type { MessageImage } from '#core/records/images.ts'
import { permissionChoicesMade } from '#renderer/composer/permissions/choices.ts'
import { isImage } from '#renderer/foundation/attachments/items.ts'
import { loadExternalAgentOptions } from '#renderer/foundation/engine/agentOptions.ts'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import type { ComposerProblem, ComposerResult, PreparedDraft } from '#renderer/foundation/kept/draft.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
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
import { type HomeFacts, homeDraftKey, homeObjection, homePageState, isPlaceGone } from './pageState.ts'
import { dropCloudStart, type HomeProject, startInCloud } from './slots.ts'

export type HomeSend = (
  prompt: string,
  images: MessageImage[],
  draft: PreparedDraft,
  isAwaited?: () => boolean,
) => Promise<ComposerResult>

export interface Page extends HomeFacts {
  mode: string | undefined
  project: HomeProject | undefined
}

export interface HomeSendNeeds extends WindowStores {
  /** The page as it is now. Once the window has gone elsewhere: as it was before that. */
  look(): Page
}

const pollMs = 250
const polls = 60

export async function homeSend(needs: HomeSendNeeds, message: FirstMessage): Promise<ComposerResult> {
  const first = needs.look()
  if (isPlaceGone(first.start)) return failure(translate('web.choose_computer'))
  const handover = beginHandover(needs, first, message)
  if (first.start.environment) return sendInCloud(needs, first, handover)

  const page = await settled(needs)
  if ('kind' in page) return page
  const state = homePageState(page)
  if (state === 'ready') return sendHere(needs, page, { ...handover, folder: page.host.workspace })
  if (state === 'no_model' && isFilled(ConnectHost) && message.isAwaited()) openConnect()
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

/** The page once it is known what it can do, or why that won't be known. */
async function settled(needs: HomeSendNeeds): Promise<Page | ComposerProblem> {
  let isOpening = false
  for (let waited = 0; waited < polls; ) {
    const page = needs.look()
    const state = homePageState(page)
    if (state !== 'no_folder' && state !== 'loading') return page
    // Whoever has chosen a place meanwhile didn't ask for this message to be sent there.
    if (page.host !== needs.host.getState().state) break
    if (state === 'no_folder' && !isOpening) {
      const problem = await openScratchFolder(needs, page)
      if (problem) return problem
      isOpening = true
    }
    await pause(systemClock, pollMs)
    // An Engine that is still starting has a time limit of its own.
    if (state === 'no_folder' || page.host.engine.state !== 'starting') waited++
  }
  return failure(translate('outcome.not_sent'))
}

/** Who writes without choosing a folder works in the scratch folder. Answers why it doesn't open. */
async function openScratchFolder({ api }: WindowStores, page: Page): Promise<ComposerProblem | null> {
  const { scratchFolder } = page.host
  if (!HOST_CAN.folders || !scratchFolder) {
    if (HOST_CAN.folders) api.chooseFolder().catch(() => {})
    return failure(homeObjection('no_folder', page))
  }
  return (await api.openFolder(scratchFolder).catch(() => false)) ? null : failure()
}

async function sendHere(needs: HomeSendNeeds, page: Page, handover: Handover): Promise<ComposerResult> {
  const objection = await agentObjection(needs, handover)
  if (objection) return failure(objection)
  // Who turns the dial and sends at once means the rights that they have just chosen.
  if (!(await permissionChoicesMade(null))) return { kind: 'error', message: null }
  if (!(await handover.isSameAccount())) return failure()

  let result: ComposerResult = failure()
  const id = await needs.app.getState().create(
    // The same draft never makes a second conversation, however often it is sent.
    `${handover.draft.operationKey}-thread`,
    (why) => (result = failure(why)),
    modelChoice.agent() ? undefined : page.mode,
    {
      folder: handover.folder,
      async take(id) {
        result = await sendIntoThread(needs, handover, id)
        if (result.kind === 'ok' && handover.person) void dropCloudStart(needs.api, handover.person, page.project)
      },
    },
  )
  if (id !== null && result.kind === 'error' && !result.retry) await undoNewThread(needs, handover, id, result)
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

function sendInCloud(needs: HomeSendNeeds, { start, project, host }: Page, handover: Handover) {
  if (!host.account.person || !host.account.incarnation) return failure()
  const { draft, scope, isSameAccount } = handover
  return startInCloud({
    api: needs.api,
    start,
    project,
    draft,
    scope,
    isSameAccount,
    sendInto: (id, model) => sendIntoThread(needs, handover, needs.app.getState().adopt(id, false), model),
  })
}
