/** From the draft to whoever sends it. Only an answer that says ok empties the draft, and only the one that was sent. */
import { imagePayloads, isImage } from '#renderer/foundation/attachments/items.ts'
import { cloudPromptText, composePrompt } from '#renderer/foundation/attachments/prompt.ts'
import { checkCloudTextFiles } from '#renderer/foundation/attachments/textFiles.ts'
import {
  type ComposerResult,
  type Draft,
  flushDraft,
  isEmptyDraft,
  prepareDraft,
} from '#renderer/foundation/kept/drafts.ts'
import { playCue } from '#renderer/foundation/notices/sounds.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isOffline } from '#renderer/foundation/thread/stream/online.ts'
import { closeFocusRequest } from '#renderer/composer/focus/focusReturn.ts'
import { type Box, setAutomation, showProblem } from './box.ts'
import { focusUnlessModal } from './caret.ts'
import { fitsIntoTurn, hasWords, isBareSign, typedPart } from './message.ts'
import { rememberRecentPrompt } from './recentPrompts.ts'
import { beginConversation } from './typedAhead.ts'

const notSent = (): ComposerResult => ({ kind: 'error', message: translate('outcome.not_sent') })

/** `steers`: into the running turn, if the draft can go there. */
export async function sendDraft(box: Box, steers = false): Promise<void> {
  const { facts, scope } = box
  const state = box.draft.getState()
  const { text, items } = state
  const isAutomation = box.automation.getState()
  if (state.sending || state.preparing || facts.disabled) return
  if (!hasWords(state, isAutomation)) {
    if (items.length > 0) showProblem(box, translate('composer.images_need_text'))
    return
  }
  if (isBareSign(state)) return
  const unfit = facts.cloud ? checkCloudTextFiles(items) : null
  if (unfit) return showProblem(box, unfit)
  if (retryOf(box)) return retrySend(box)

  const typed = typedPart(text, isAutomation)
  if (items.length === 0 && !isAutomation && box.menus.current?.claim(typed)) return
  const hindrance = hindranceOf(box)
  if (hindrance) return showProblem(box, hindrance)

  const message = facts.cloud ? cloudPromptText(typed, items) : composePrompt(typed, items, facts.folder)
  box.draft.setState({ problem: null, retryDraft: text, retryItems: items })
  await attempt(box, async () => {
    const prepared = scope === undefined ? null : await prepareDraft(scope, { text, items })
    if (!prepared) return notSent()
    if (!(await isSamePerson(box))) return null
    const { steer, send } = box.facts
    return steers && steer && fitsIntoTurn(items, facts.cloud)
      ? steer(message, prepared)
      : send(message, imagePayloads(items), prepared)
  })
}

function hindranceOf({ facts: { model, cloud, held }, draft }: Box): string | null {
  const hasImages = draft.getState().items.some(isImage)
  if (hasImages && model?.images === false) return translate('composer.images_model', { name: model.name })
  // The Engine on this computer needs no network.
  if (cloud && isOffline()) return translate('notice.offline')
  return held ? translate('update.holding') : null
}

/** The way to try the failed send again, while the draft is the very one that failed. */
function retryOf({ draft }: Box) {
  const { problem, text, items, retryDraft, retryItems } = draft.getState()
  return text === retryDraft && items === retryItems ? problem?.retry : undefined
}

export async function retrySend(box: Box): Promise<void> {
  const { sending, preparing } = box.draft.getState()
  const retry = retryOf(box)
  if (!retry || sending || preparing) return
  await attempt(box, async () => ((await isSamePerson(box)) ? retry() : null))
}

async function isSamePerson({ facts: { api, person } }: Box): Promise<boolean> {
  const { account } = await api.state()
  return (account.person?.id ?? null) === person
}

/** Locks the draft while `deliver` runs. That answers null when there is nobody left to tell how it ended. */
async function attempt(box: Box, deliver: () => Promise<ComposerResult | null>) {
  const { text, items } = box.draft.getState()
  const { person, folder } = box.facts
  const typed = typedPart(text, box.automation.getState())
  const focused = document.activeElement
  box.draft.setState({ sending: true })
  const endBeginning = box.facts.isHome ? beginConversation(box) : null
  try {
    const result = await deliver().catch(notSent)
    if (result?.kind === 'ok') {
      rememberRecentPrompt(person, folder, typed)
      finish(box, { text, items })
    } else if (result && (await isSamePerson(box).catch(() => true))) fail(box, { text, items }, result)
  } finally {
    box.draft.setState({ sending: false })
    endBeginning?.()
    requestAnimationFrame(() => returnFocus(box, focused))
  }
}

const holds = ({ draft }: Box, { text, items }: Draft) =>
  draft.getState().text === text && draft.getState().items === items

function finish(box: Box, sent: Draft) {
  playCue('send')
  const emptied = holds(box, sent) && { text: '', items: [], uploaded: {}, operationKey: null, handedOver: false }
  box.draft.setState({ ...emptied, problem: null, retryDraft: null, retryItems: null })
  if (isEmptyDraft(box.draft.getState())) setAutomation(box, false)
  if (box.scope !== undefined) void flushDraft(box.scope)
}

/** A failure is told where the words are: they may have moved on into a new conversation, or have got company. */
function fail(box: Box, sent: Draft, problem: Extract<ComposerResult, { kind: 'error' }>) {
  const now = box.draft.getState()
  if (holds(box, sent)) box.draft.setState({ problem })
  else if (!isEmptyDraft(now) && now.text.includes(sent.text)) {
    box.draft.setState({ problem: { kind: 'error', message: problem.message } })
  }
}

/** Whoever has begun to write elsewhere during a slow send keeps the keyboard. */
function returnFocus({ field }: Box, before: Element | null) {
  if (!field.current?.isConnected) return
  closeFocusRequest()
  const focused = document.activeElement
  const writesElsewhere = focused !== before && focused?.matches('input, textarea, [contenteditable]')
  if (!writesElsewhere) focusUnlessModal(field.current)
}
