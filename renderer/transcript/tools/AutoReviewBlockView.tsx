/** A call that the automatic reviewer stopped: why, and the way to let it through. */
import { type ReactNode, useState } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { approveQueuedRetry } from '#renderer/foundation/kept/queues.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AutoReviewBlockView as Block, CommandOutcome } from '#renderer/foundation/thread/types.ts'
import type { AutoReviewBlock } from '#core/engine/autoReview.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { ProblemLine } from '#renderer/transcript/notices/ProblemLine.tsx'
import styles from './tools.module.css'

/**
 * Two empty ids don't count as equal. Without that test, a block and a record that both lack an id
 * would pair up, and the block would show another call's risk and model.
 */
const same = (a: string, b: string) => a !== '' && a === b

/**
 * Any one of the three ids is enough, and the first record in the list that matches on one of them
 * wins. No match gives null rather than undefined.
 */
export const useAutoReviewRecord = ({ receiptId, callDigest, toolId }: Block): AutoReviewBlock | null =>
  useConversationPart(({ state }) =>
    state.autoReviewBlocks.find(
      (record) =>
        same(record.receipt_id, receiptId) || same(record.call_digest, callDigest) || same(record.tool_id, toolId),
    ),
  ) ?? null

/** In the open conversation. */
export function StoppedByReview({ block }: { block: Block }): ReactNode {
  // The record adds only the risk and the reviewer's model. Without one, both are undefined and
  // the view leaves out that line, while the reason and the button still come from the block.
  const record = useAutoReviewRecord(block)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const id = useConversationPart(({ id }) => id)
  const commands = useConversationPart(({ commands }) => commands)
  // Null until there is both a conversation id and its commands, and null hides the button. The
  // person may be null and is passed on as such.
  const approve = id && commands ? (target: string) => approveQueuedRetry(commands, person, id, target) : null
  return (
    <AutoReviewBlockView block={block} risk={record?.risk} reviewerModel={record?.reviewer_model} onApprove={approve} />
  )
}

/**
 * The facts beside the block are optional, so the view can also be drawn from a block alone. A
 * missing onApprove means that nothing can be approved here.
 */
interface AutoReviewBlockViewProps {
  block: Block
  onApprove?: ((target: string) => Promise<CommandOutcome>) | null
  risk?: string | null | undefined
  reviewerModel?: string | null | undefined
}

/**
 * With both a rule and a reason, the sentence names both. With one of them, that one fills the
 * place of the reason, so a rule alone is still told. With neither, or with empty strings, the
 * plain sentence stands.
 */
function reasonText({ rule, reason }: Block): string {
  if (rule && reason) return translate('auto_review.blocked_by_rule', { rule, reason })
  const only = rule || reason
  return only ? translate('auto_review.blocked', { reason: only }) : translate('auto_review.blocked_plain')
}

/**
 * The block decides between three endings: an approved one shows its status, one that can be
 * approved shows the button if there is an onApprove, and any other shows just the reason. The
 * problem line goes away once the block is approved.
 */
export function AutoReviewBlockView({ block, onApprove, ...facts }: AutoReviewBlockViewProps): ReactNode {
  const { approved, canApprove, toolName, actionSummary } = block
  const [isApproving, setApproving] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  // Busy by this view's own click or by what the block says, so the button also shows as loading
  // when the view is drawn anew during an approval.
  const isBusy = isApproving || block.approving
  const risk = redactCredentials(facts.risk?.trim() ?? '')
  const reviewer = redactCredentials(facts.reviewerModel?.trim() ?? '')

  // The guard keeps a second click from sending the approval twice. An old problem is cleared
  // before the new attempt, so it doesn't stand beside the loading button.
  async function approve() {
    if (!onApprove || isBusy) return
    setApproving(true)
    setProblem(null)
    // The loading mark goes whichever way the promise ends.
    const { kind, message } = await onApprove(block.target).finally(() => setApproving(false))
    // A call that was approved already counts as success, so its message isn't shown as a problem.
    if (kind !== 'approved' && kind !== 'already') setProblem(message)
  }

  // An empty summary falls back to the tool's name. It is read out in the button's label, so
  // secrets are taken out first.
  const summary = redactCredentials(actionSummary || toolName)
  return (
    <div className={styles.advice} data-vive-dizevi-block="" data-vive-dizevi-approved={approved ? '' : undefined}>
      <p dir="auto">{redactCredentials(reasonText(block))}</p>
      {(risk || reviewer) && (
        <p className={styles.meta} data-vive-dizevi-meta="">
          {risk && <span data-vive-dizevi-risk="">{risk}</span>}
          {risk && reviewer && ' · '}
          {reviewer && <span data-vive-dizevi-reviewer="">{reviewer}</span>}
        </p>
      )}
      {approved && (
        <p role="status" data-vive-dizevi-status="">
          <StatusLine state="ready" word={translate('auto_review.approved_retry')} />
        </p>
      )}
      {!approved && canApprove && onApprove && (
        <Button
          aria-label={translate('auto_review.approve_item', { tool: toolName, summary })}
          loading={isBusy}
          data-vive-dizevi-approve=""
          onClick={approve}
        >
          {translate(isBusy ? 'auto_review.approving' : 'auto_review.approve_and_retry')}
        </Button>
      )}
      {!approved && <ProblemLine message={problem} data-vive-dizevi-error="" />}
    </div>
  )
}
