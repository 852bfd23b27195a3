import { holdMark } from '#renderer/foundation/workspace/marks/marks.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { Feedback, FeedbackResult } from '#renderer/review/feedback/sendFeedback.ts'
import { batchedReviewMessage } from './message.ts'
import { type PendingReviewComment, pendingComments, removePendingComments, savePendingComments } from './pending.ts'

const nothing: FeedbackResult = { ok: false, message: null }

/**
 * Sends all comments as one message. Where an answer got lost, the same ones leave again under the same key, and arrive once;
 * with others among them it is found out first what became of those. Of several windows only one sends.
 */
export async function sendComments(
  scope: string,
  feedback: Pick<Feedback, 'send' | 'find'>,
  write: (comments: readonly PendingReviewComment[]) => string = batchedReviewMessage,
): Promise<FeedbackResult> {
  const told = await holdMark(`review-send:${scope}`, async () => {
    await savePendingComments(scope)
    const store = pendingComments(scope)
    const { tried } = store.getState()
    const found = tried && (await feedback.find(tried.key))
    if (found === 'arrived') removePendingComments(scope, tried!.ids)

    const { comments } = store.getState()
    const ids = comments.map(({ id }) => id)
    if (ids.length === 0) return found === 'arrived' ? ({ ok: true } as const) : nothing
    const isSame = tried?.ids.join() === ids.join()
    if (found === 'unknown' && !isSame) return { ok: false as const, message: translate('composer.unconfirmed') }

    const key = isSame ? tried!.key : newOperationKey()
    store.setState({ tried: { key, ids } })
    await savePendingComments(scope)
    const result = await feedback.send(write(comments), key)
    // What was written meanwhile stays.
    if (result.ok) removePendingComments(scope, ids)
    return result
  })
  return told.held ? told.value : nothing
}
