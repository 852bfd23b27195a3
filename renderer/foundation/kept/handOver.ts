/** How a draft gets into another conversation: it is emptied here only once it is safe there. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  type ComposerResult,
  clearIfSame,
  composerStore,
  type DraftState,
  flushDraft,
  holdDraft,
  isEmptyDraft,
  type PreparedDraft,
} from './drafts.ts'

const isBusy = ({ operationKey, sending, preparing }: DraftState) => Boolean(operationKey || sending || preparing)

/** Takes what was written before it had a place along into that place, if nothing stands there. */
export async function carryUnplacedDraft(
  fromScope: string,
  toScope: string,
  stillWanted: () => boolean,
): Promise<void> {
  const holds = [holdDraft(fromScope), holdDraft(toScope)]
  await carry(fromScope, toScope, stillWanted)
  for (const letGo of holds) letGo()
}

async function carry(fromScope: string, toScope: string, stillWanted: () => boolean) {
  const from = composerStore(fromScope)
  const to = composerStore(toScope)
  const areKept = await Promise.all([flushDraft(fromScope), flushDraft(toScope)])
  if (!areKept.every(Boolean) || !stillWanted()) return

  const source = from.getState()
  const target = to.getState()
  if (isEmptyDraft(source) || isBusy(source) || !isEmptyDraft(target) || isBusy(target)) return
  const { text, items } = source
  to.setState({ text, items, handedOver: false })
  if (!(await flushDraft(toScope))) return

  const now = from.getState()
  if (now.text !== text || now.items !== items || isBusy(now)) return
  from.setState({ text: '', items: [], uploaded: {}, problem: null, handedOver: false })
  await flushDraft(fromScope)
}

/** Sends the message that begins a conversation. From its hand-over on, the draft belongs to the new one. */
export async function firstTurn(
  fromScope: string,
  toScope: string,
  draft: PreparedDraft,
  send: () => Promise<ComposerResult>,
): Promise<ComposerResult> {
  const from = composerStore(fromScope)
  const to = composerStore(toScope)
  const failed = (key: 'composer.save_failed' | 'outcome.busy' | 'outcome.not_sent'): ComposerResult => ({
    kind: 'error',
    message: translate(key),
  })
  if (!(await flushDraft(toScope))) return failed('composer.save_failed')
  const target = to.getState()
  const holdsAnother = !isEmptyDraft(target) && target.operationKey !== draft.operationKey
  if (target.sending || holdsAnother) return failed('outcome.busy')

  const { text, items, operationKey } = draft
  to.setState({ text, items, operationKey, sending: true, retryDraft: text, retryItems: items })
  try {
    if (!(await flushDraft(toScope))) return failed('composer.save_failed')
    clearIfSame(from, draft)
    if (!(await flushDraft(fromScope))) return failed('composer.save_failed')
    if (to.getState().operationKey !== operationKey) return failed('outcome.not_sent')

    const result = await send().catch(() => failed('outcome.not_sent'))
    if (result.kind === 'ok') {
      clearIfSame(to, draft)
      await flushDraft(toScope)
    } else to.setState({ problem: result })
    return result
  } finally {
    to.setState({ sending: false })
  }
}
