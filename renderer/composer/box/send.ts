/**
 * From the draft to whoever sends it. The field is free for the next message at once; only an answer that says ok takes the
 * sent one out of the draft.
 */
import { imagePayloads, isImage } from '#renderer/foundation/attachments/items.ts'
import { cloudPromptText, composePrompt } from '#renderer/foundation/attachments/prompt.ts'
import { checkCloudTextFiles } from '#renderer/foundation/attachments/textFiles.ts'
import { type ComposerProblem, type ComposerResult, type Draft, isEmptyDraft } from '#renderer/foundation/kept/draft.ts'
import {
  type DraftState,
  type DraftStore,
  endSending,
  flushDraft,
  prepareDraft,
  takeOutSent,
} from '#renderer/foundation/kept/drafts.ts'
import { playCue } from '#renderer/foundation/notices/sounds.ts'
import { asAskedThen, mayTakeFocus } from '#renderer/foundation/page/personWaits.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { isOffline } from '#renderer/foundation/thread/stream/online.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { closeFocusRequest } from '#renderer/composer/focus/focusReturn.ts'
import { firstLineOf } from '#renderer/composer/sending/takeBack.ts'
import { parseSlash } from '#renderer/composer/slash/matching.ts'
import { type Box, type BoxFacts, editDraft, isShown, mustWait, showProblem, wordsIn } from './box.ts'
import { focusUnlessModal } from './caret.ts'
import { fitsIntoTurn, hasWords, isBareSign, typedPart } from './message.ts'
import { rememberRecentPrompt } from './recentPrompts.ts'

/** The id of a toast. */
const leftBehind = 'left-behind'

const notSent = (): ComposerResult => ({ kind: 'error', message: translate('outcome.not_sent') })

/** `steers`: into the running turn, if the draft can go there. */
export async function sendDraft(box: Box, steers = false): Promise<void> {
  const { facts, scope } = box
  const { text, items } = wordsIn(box)
  const isAutomation = box.automation.getState()
  if (mustWait(box)) return
  if (!hasWords({ text, items }, isAutomation)) {
    if (items.length > 0) showProblem(box, translate('composer.images_need_text'))
    return
  }
  if (isBareSign({ text, items })) return
  if (facts.objection) return showProblem(box, facts.objection)
  const unfit = facts.cloud ? checkCloudTextFiles(items) : null
  if (unfit) return showProblem(box, unfit)
  const hasGrown = !isEmptyDraft(box.draft.getState().next)
  if (!hasGrown && retryOf(box)) return retrySend(box)

  const typed = typedPart(text, isAutomation)
  if (items.length === 0 && !isAutomation) {
    if (box.menus.current?.claim(typed)) return
    // Only the menus of a box that shows can carry out a command.
    if (!box.menus.current && parseSlash(typed)) return showProblem(box, translate('outcome.not_sent'))
  }
  const hindrance = hindranceOf(facts, { text, items })
  if (hindrance) return showProblem(box, hindrance)

  const [isHere, waits] = [isShown(box), facts.waiting()]
  const message = facts.cloud ? cloudPromptText(typed, items) : composePrompt(typed, items, facts.workFolder)
  if (hasGrown) editDraft(box, {})
  box.draft.setState({ problem: null, retryDraft: text, retryItems: items })
  await attempt(box, async () => {
    const prepared = scope === undefined ? null : await prepareDraft(scope, { text, items })
    if (!prepared) return notSent()
    if (!(await isSamePerson(box))) return null
    const { steer, send } = box.facts
    return steers && steer && fitsIntoTurn(items, facts.cloud)
      ? steer(message, prepared)
      : send(message, imagePayloads(items), prepared, () => isHere && waits())
  })
}

/** The box that has shown a draft last. */
const carriers = new WeakMap<DraftStore, Box>()

/**
 * From now on this box sends what is finished in its draft, as soon as that can leave and whether it still shows or not. What
 * stays behind out of sight is told in passing.
 */
export function carry(box: Box): void {
  const { draft } = box
  const isFollowed = carriers.has(draft)
  carriers.set(draft, box)
  if (isFollowed) return
  draft.subscribe(({ leaves, problem, text, next }, before) => {
    const carrier = carriers.get(draft)!
    // A moment later: whoever else follows the draft first sees how a send has ended.
    if (leaves) queueMicrotask(() => leaveIfPossible(carrier))
    if (problem === before.problem || isShown(carrier)) return
    const description = firstLineOf(text || next.text)
    if (!problem) pageToasts.close(leftBehind)
    else if (problem.message) {
      pageToasts.add({ id: leftBehind, title: translateLive('composer.left_behind'), description })
    }
  })
}

/** Sends what was finished before it could leave. */
export function leaveIfPossible(box: Box): void {
  const { leaves, problem } = box.draft.getState()
  if (!leaves || mustWait(box)) return
  // Whoever has gone on to something else meanwhile stays there.
  const isAsked = () => false
  if (!problem) asAskedThen(isAsked, () => sendDraft(box, leaves === 'steer'))
  box.draft.setState({ leaves: null })
}

function hindranceOf({ model, cloud, held }: BoxFacts, { items }: Draft): string | null {
  if (items.some(isImage) && model?.images === false) return translate('composer.images_model', { name: model.name })
  // The Engine on this computer needs no network.
  if (cloud && isOffline()) return translate('notice.offline')
  return held
}

/** The way to try the failed send again, while its message is the very one that failed. */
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

/** `deliver` answers null when there is nobody left to tell how it ended. */
async function attempt(box: Box, deliver: () => Promise<ComposerResult | null>) {
  const { draft, facts } = box
  const { text, items, problem } = draft.getState()
  const typed = typedPart(text, box.automation.getState())
  draft.setState({ sending: true })
  // What is typed from now on is the next message. The button that was pressed may be gone.
  if (mayTakeFocus()) focusUnlessModal(box.field.current)
  try {
    const result = await deliver().catch(notSent)
    if (result?.kind === 'ok') {
      rememberRecentPrompt(facts.person, facts.folder, typed)
      finish(box, { text, items }, problem)
    } else if (result && (await isSamePerson(box).catch(() => true))) fail(box, { text, items }, result)
  } finally {
    endSending(draft)
    if (box.scope !== undefined) void flushDraft(box.scope)
    requestAnimationFrame(() => returnFocus(box))
  }
}

/** A message that has moved on into a new conversation is no longer known where it was written. */
const isHere = ({ retryDraft }: Pick<DraftState, 'retryDraft'>) => retryDraft !== null

function finish({ draft, automation }: Box, sent: Draft, solved: ComposerProblem | null) {
  playCue('send')
  if (isHere(draft.getState())) takeOutSent(draft, sent)
  if (draft.getState().problem === solved) draft.setState({ problem: null })
  automation.setState(false, true)
}

/** A failure is told where the words are. Without those that it is about there is nothing to try again. */
function fail({ draft }: Box, sent: Draft, problem: ComposerProblem) {
  const { text, items, ...state } = draft.getState()
  if (!isHere(state)) return
  const isWhole = text === sent.text && items === sent.items
  draft.setState({ problem: isWhole ? problem : { kind: problem.kind, message: problem.message } })
}

/** Whoever has gone elsewhere during a slow send stays there. */
function returnFocus({ field }: Box) {
  if (!field.current?.isConnected) return
  closeFocusRequest()
  if (document.activeElement === document.body) focusUnlessModal(field.current)
}
