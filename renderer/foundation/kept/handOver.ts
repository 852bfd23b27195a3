/** How a draft gets into another conversation: it is emptied here only once it is safe there. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  type ComposerProblem,
  type ComposerResult,
  clearIfSame,
  composerStore,
  type Draft,
  endSending,
  flushDraft,
  isEmptyDraft,
  type PreparedDraft,
  written,
} from './drafts.ts'
import { type NextDraft, noWords } from './draftRecord.ts'
import { mergeLists } from './mergeLists.ts'
import { mergeTexts } from './mergeTexts.ts'

/**
 * Sends the message that begins a conversation. From its hand-over on, the draft belongs to the new one, and with it what
 * the person has gone on to write, unless `goesAlong` says that it stays.
 */
export async function firstTurn(
  fromScope: string,
  toScope: string,
  draft: PreparedDraft,
  send: () => Promise<ComposerResult>,
  goesAlong = (_next: NextDraft) => true,
): Promise<ComposerResult> {
  const from = composerStore(fromScope)
  const to = composerStore(toScope)
  const failed = (key: 'composer.save_failed' | 'outcome.busy' | 'outcome.not_sent'): ComposerResult => ({
    kind: 'error',
    message: translate(key),
  })
  if (!(await flushDraft(toScope))) return failed('composer.save_failed')
  const target = to.getState()
  const isAgain = target.operationKey === draft.operationKey
  if (target.sending || (target.operationKey && !isAgain)) return failed('outcome.busy')

  const { text, items, operationKey } = draft
  const { next: since, signedOut } = from.getState()
  const next = goesAlong(since) ? since : noWords
  // The view can have changed in the middle of a word.
  const there = isAgain ? target.next : written(target)
  const both = isEmptyDraft(there)
    ? next
    : { text: next.text + there.text, items: mergeLists(there.items, next.items, [], (item) => item) }
  to.setState({ text, items, operationKey, next: both, signedOut, sending: true, retryDraft: text, retryItems: items })
  try {
    if (!(await flushDraft(toScope))) return failed('composer.save_failed')
    clearIfSame(from, draft)
    if (from.getState().next === next) from.setState({ next: noWords })
    if (!(await flushDraft(fromScope))) return failed('composer.save_failed')
    if (to.getState().operationKey !== operationKey) return failed('outcome.not_sent')

    const result = await send().catch(() => failed('outcome.not_sent'))
    if (result.kind === 'ok') {
      clearIfSame(to, draft)
      await flushDraft(toScope)
    } else to.setState({ problem: result })
    return result
  } finally {
    endSending(to)
  }
}

/**
 * Brings the draft of a conversation that is taken away back to where it was begun, with why. `goBack` shows that place in
 * the very moment in which the draft is let go here: no key falls between them.
 */
export async function handBack(
  fromScope: string,
  toScope: string,
  draft: Draft,
  problem: ComposerProblem,
  goBack: () => void,
): Promise<void> {
  const from = composerStore(fromScope)
  const to = composerStore(toScope)
  let brought = { ...noWords, next: noWords }

  const merge = (own: Draft, now: Draft, before: Draft): Draft => ({
    text: mergeTexts(own.text, now.text, before.text),
    items: mergeLists(own.items, now.items, before.items, (item) => item),
  })

  /** Whatever stands here now, before what was written at home since. */
  function bring() {
    const { text, items, next, signedOut } = from.getState()
    const isGone = isEmptyDraft({ text, items }) && isEmptyDraft(next)
    const now = isGone ? { ...draft, next: noWords } : { text, items, next }
    to.setState((own) => ({
      ...merge(own, now, brought),
      next: merge(own.next, now.next, brought.next),
      signedOut: own.signedOut ?? signedOut,
      ...{ operationKey: null, sending: false, problem, handedOver: true },
    }))
    brought = now
  }

  bring()
  const isKept = await flushDraft(toScope)
  bring()
  if (isKept) from.setState(from.getInitialState())
  goBack()
  await flushDraft(toScope)
  await flushDraft(fromScope)
}
