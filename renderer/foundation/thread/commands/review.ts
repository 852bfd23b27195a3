/** Letting a call through that the automatic reviewer stopped. Only conversations of this computer have a reviewer. */
import type { RequestResult } from '#core/records/requests.ts'
import { bodyOf, look, requestTo } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { AutoReviewApproveBody, type AutoReviewGrant } from '#core/engine/autoReview.ts'
import { isRecord } from '#core/records/open.ts'
import { readErrorBody } from '#renderer/foundation/wire/platform.ts'
import { ending, type Frame } from './frame.ts'

const approveLine = 'POST /v1/threads/{id}/vive-dizevi/approve'

export function createReviewCommands(frame: Frame, talk: Pick<ThreadCommands, 'steer' | 'sendMessage'>) {
  const { host, store, isShared, threadId, client = 'desktop' } = frame

  // When the list can't be had, the store keeps the blocks that it has.
  async function refreshAutoReviewBlocks() {
    if (isShared || !threadId) return
    const list = await look(host, 'GET /v1/threads/{id}/vive-dizevi/blocks', { params: { id: threadId } })
    if (list) store.dispatch({ type: 'auto_review.blocks', blocks: list.blocks })
  }

  /** Asks the agent for the call that it may make now. */
  async function askAgain(grant: AutoReviewGrant, onRetry?: (prompt: string) => void | Promise<void>) {
    // An empty summary falls back to the name of the tool.
    const prompt = translate('auto_review.retry_prompt', { summary: grant.action_summary || grant.tool_name })
    // A caller that brings `onRetry` takes over the prompt entirely: nothing is steered or sent
    // here.
    if (onRetry) return onRetry(prompt)
    // Steering needs a turn under way. Without one, or when the words weren't delivered into it,
    // they go out as a message of their own.
    const steered = store.getState().activeTurnId === null ? null : await talk.steer(prompt)
    if (steered?.kind !== 'delivered') await talk.sendMessage(prompt)
  }

  return {
    refreshAutoReviewBlocks,
    // `named` may be the receipt id of a block or the digest of its call, with blanks around it.
    async approveAutoReviewBlock(named, onRetry) {
      if (isShared) return ending('not_allowed', 'outcome.not_allowed')
      const target = named.trim()
      if (!target || !threadId) return ending('not_available', 'auto_review.block_gone')
      const isTarget = (block: { receipt_id: string; call_digest: string }) =>
        block.receipt_id === target || block.call_digest === target
      // A block that the store already knows as approved ends here, without a request.
      const known = store.getState().autoReviewBlocks.find((block) => block.approved && isTarget(block))
      if (known) return ending('already', 'auto_review.already_approved')

      // Closes what `auto_review.approving` opened, on success and on failure alike. Without a
      // grant or `alreadyApproved` it says only that the try is over.
      const approveDone = (more: { grant?: AutoReviewGrant; alreadyApproved?: true } = {}) =>
        store.dispatch({ type: 'auto_review.approve_done', target, ...more })

      // `carryOut` has called `failed` by now, so the approving is closed already. Undefined
      // leaves the refusal to the general endings.
      async function refused(answer: RequestResult): Promise<CommandOutcome | undefined> {
        if (answer.status === 404) {
          await refreshAutoReviewBlocks()
          return ending('not_available', 'auto_review.block_gone')
        }
        if (answer.status !== 409) return undefined
        // A 409 has three meanings here. The code is looked at first; the other two differ only in
        // whether the message contains "already".
        if (readErrorBody(answer.body).code === 'not_in_auto_review') {
          await frame.reload()
          return ending('not_in_auto_review', 'auto_review.not_in_auto_review')
        }
        if (!/already/i.test(messageOf(answer))) return ending('not_allowed', 'auto_review.not_approvable')
        // The second `approve_done` for this target: the first, from `failed`, didn't say that it
        // was approved.
        approveDone({ alreadyApproved: true })
        return ending('already', 'auto_review.already_approved')
      }

      const approve = async (): Promise<CommandOutcome> => {
        // Inside `approve`, so that a retry shows as under way again.
        store.dispatch({ type: 'auto_review.approving', target })
        return frame.carryOut({
          request: () =>
            requestTo(approveLine, { params: { id: threadId }, body: AutoReviewApproveBody.parse({ target, client }) }),
          retry,
          failed: () => approveDone(),
          refused,
          async done(answer) {
            const taken = bodyOf(approveLine, answer)
            // A yes that can't be read counts as a failure: `carryOut` then calls `failed` and
            // ends as not sent.
            if (!taken?.ok) return undefined
            // The grant is in the store before the agent is asked, which may take a while.
            approveDone({ grant: taken.grant })
            // Whatever becomes of the words, the call may be made.
            await askAgain(taken.grant, onRetry).catch(() => {})
            return { kind: 'approved', message: null, grant: taken.grant }
          },
        })
      }
      // Whoever approves the same target while a request is under way gets that one's outcome, so
      // a double click sends one request. Retries take the same road.
      const retry = () => frame.join(`review:${target}`, approve)
      return retry()
    },
  } satisfies Partial<ThreadCommands>
}

/**
 * Prefers the message inside `error` to one beside it. Without a text it gives an empty string,
 * which the caller takes as not approvable.
 */
function messageOf({ body }: RequestResult): string {
  if (!isRecord(body)) return ''
  const message = (isRecord(body.error) && body.error.message) || body.message
  return typeof message === 'string' ? message : ''
}
