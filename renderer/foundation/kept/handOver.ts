/** How a draft gets into another conversation: it is emptied here only once it is safe there. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type ComposerProblem, type ComposerResult, type Draft, isEmptyDraft, type PreparedDraft } from './draft.ts'
import { clearIfSame, composerStore, type DraftState, endSending, flushDraft } from './drafts.ts'
import { joinLines, noWords } from './draftRecord.ts'
import { mergeLists } from './mergeLists.ts'
import { mergeTexts } from './mergeTexts.ts'

/**
 * Sends the message that begins a conversation. From its hand-over on, the draft belongs to the new one. `arrive` hears of
 * that in the same moment, and answers whether what the person has gone on to write comes along.
 */
export async function firstTurn(
  fromScope: string,
  toScope: string,
  draft: PreparedDraft,
  send: () => Promise<ComposerResult>,
  arrive = (_leaves: DraftState['leaves']) => true,
): Promise<ComposerResult> {
  const from = composerStore(fromScope)
  const to = composerStore(toScope)
  const { text, items, operationKey } = draft
  const failed = (key: 'composer.save_failed' | 'outcome.busy' | 'outcome.not_sent'): ComposerResult => ({
    kind: 'error',
    message: translate(key),
  })

  async function handOver(): Promise<ComposerResult> {
    if (!(await flushDraft(toScope))) return failed('composer.save_failed')
    const { operationKey: other, next: there } = to.getState()
    if (other && other !== operationKey) return failed('outcome.busy')

    const { next, leaves, signedOut, sending } = from.getState()
    const goesAlong = arrive(leaves) && sending
    const both = {
      text: joinLines(next.text, there.text),
      items: mergeLists(there.items, next.items, [], (item) => item),
    }
    const more = goesAlong && { next: both, leaves }
    to.setState({ text, items, operationKey, signedOut, retryDraft: text, retryItems: items, ...more })
    if (!(await flushDraft(toScope))) return failed('composer.save_failed')
    clearIfSame(from, draft)
    if (goesAlong && from.getState().next === next) from.setState({ next: noWords, leaves: null })
    if (!(await flushDraft(fromScope))) return failed('composer.save_failed')
    return to.getState().operationKey === operationKey ? send() : failed('outcome.not_sent')
  }

  if (to.getState().sending) return failed('outcome.busy')
  to.setState({ sending: true })
  const result = await handOver().catch(() => failed('outcome.not_sent'))
  if (result.kind === 'ok') {
    clearIfSame(to, draft)
    await flushDraft(toScope)
  } else if (to.getState().operationKey === operationKey) to.setState({ problem: result })
  endSending(to)
  return result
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
