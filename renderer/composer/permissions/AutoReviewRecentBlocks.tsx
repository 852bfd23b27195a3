/** What the automatic reviewer has stopped lately, and letting it through after all. */
import { useState } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { approveQueuedRetry } from '#renderer/foundation/kept/queues.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AutoReviewBlockView } from '#renderer/foundation/thread/viewTypes.ts'
import { MenuDivider, PlainMenuItem } from '#renderer/kit/menu/Menu.tsx'
import { menuClasses } from '#renderer/kit/menu/menuClasses.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './menu.module.css'
import { useOneAtATime } from './useOneAtATime.ts'

/**
 * Shows a notice while the reviewer is paused, and below it the latest blocks, each with a way to
 * approve it. An approval is tracked by the block's `target`, which ties the button, the running
 * state and the error together.
 */
export function AutoReviewRecentBlocks({ threadId, pause }: { threadId: string; pause: { reason: string } | null }) {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  // The conversation's part may not be there yet, which counts as no blocks.
  const blocks = useConversationPart(({ view }) => view.autoReview.blocks, threadId) ?? []
  const commands = useConversationPart(({ commands }) => commands, threadId)
  const [approving, alone] = useOneAtATime()
  // Kept by target, so that the error of one block stays while another is being approved.
  const [errors, setErrors] = useState<Readonly<Record<string, string | null>>>({})
  // Without commands nothing could be approved, so nothing is drawn even during a pause. With
  // them, a pause alone is enough to show the section. The return has to stay below the hooks.
  if (!commands || (!pause && blocks.length === 0)) return null

  const approve = (target: string) =>
    alone(target, async () => {
      // Builds on the state as it is when set, not on the `errors` of the render that began the
      // approval, which may be outdated after the wait.
      const setError = (error: string | null) => setErrors((known) => ({ ...known, [target]: error }))
      // Takes away the message of an earlier attempt before the new one starts.
      setError(null)
      const { kind, message } = await approveQueuedRetry(commands, person, threadId, target)
      // `already` counts as success, since the block is then approved as wanted. Any other kind
      // shows its message under the block.
      if (kind !== 'approved' && kind !== 'already') setError(message)
    })

  const heading = translate('auto_review.recent_blocks')
  // Takes the last eight blocks and turns them round: of ten, the tenth comes first and the third
  // last, and the first two aren't shown. A block is busy if its own record says so or if the
  // approval was started here, and while one started here runs, the others can't be clicked.
  return (
    <>
      <MenuDivider />
      <section aria-label={heading} data-vive-dizevi-menu="">
        {pause && (
          <div role="status" className={styles.note} data-vive-dizevi-paused-notice="">
            {pause.reason && <p>{translate('auto_review.paused_reason', { reason: pause.reason })}</p>}
            <p>{translate('auto_review.paused_title')}</p>
          </div>
        )}
        {blocks.length > 0 && (
          <>
            <h3 className={menuClasses.label}>{heading}</h3>
            <ul data-vive-dizevi-recent-list="">
              {blocks
                .slice(-8)
                .reverse()
                .map((block) => (
                  <Block
                    key={idOf(block)}
                    block={block}
                    isBusy={block.approving || approving === block.target}
                    isWaiting={approving !== null}
                    error={errors[block.target]}
                    onApprove={() => void approve(block.target)}
                  />
                ))}
            </ul>
          </>
        )}
      </section>
    </>
  )
}

/**
 * Uses `||`, so an empty string is passed over just like a missing value. This names the row only;
 * approving goes by `target`.
 */
const idOf = ({ receiptId, callDigest, toolId }: AutoReviewBlockView) => receiptId || callDigest || toolId

/**
 * With both, the text names rule and reason. With a rule alone, the rule stands in the place of
 * the reason. A reason alone is shown as it is, and with neither there is a plain sentence.
 */
function reasonOf({ rule, reason }: AutoReviewBlockView): string {
  if (rule && reason) return translate('auto_review.blocked_by_rule', { rule, reason })
  return rule ? translate('auto_review.blocked', { reason: rule }) : reason || translate('auto_review.blocked_plain')
}

interface BlockProps {
  block: AutoReviewBlockView
  isBusy: boolean
  /** One of the list is being approved. */
  isWaiting: boolean
  error: string | null | undefined
  onApprove(): void
}

function Block({ block, isBusy, isWaiting, error, onApprove }: BlockProps) {
  const { toolName: tool, approved, approvable } = block
  // Being approved outweighs the rest, so an approved block isn't shown as locked when it is no
  // longer approvable. The value is also the end of a text key, so a new status needs a text of
  // its own.
  const status = approved ? 'approved' : approvable ? 'blocked' : 'locked'
  // May be empty. Then the paragraph is left out and the button's spoken name uses the tool
  // instead.
  const summary = redactCredentials(block.actionSummary)
  // The button stays while busy even if `canApprove` has turned false, so that the progress can be
  // seen. Clicking it leaves the menu open, where the outcome appears. An old error is hidden once
  // the block is approved.
  return (
    <li className={styles.block} data-vive-dizevi-recent-item={idOf(block)}>
      <p className={styles.head}>
        <span className="cut">{tool}</span>
        <small data-status={status}>{translate(`auto_review.status.${status}`)}</small>
      </p>
      {summary && <p className={styles.summary}>{summary}</p>}
      <p>{redactCredentials(reasonOf(block))}</p>
      {(block.canApprove || isBusy) && (
        // An item of the menu, so that the arrow keys reach it.
        <PlainMenuItem
          className={`${menuClasses.item} ${styles.approve}`}
          aria-label={translate('auto_review.approve_item', { tool, summary: summary || tool })}
          aria-busy={isBusy || undefined}
          disabled={isBusy || isWaiting}
          closeOnClick={false}
          data-vive-dizevi-approve={block.target}
          onClick={onApprove}
        >
          {isBusy && <span aria-hidden className={classes.spinner} />}
          {translate(isBusy ? 'auto_review.approving' : 'auto_review.approve_and_retry')}
        </PlainMenuItem>
      )}
      {error && !approved && (
        <p role="alert" className={styles.error} data-vive-dizevi-error="">
          {error}
        </p>
      )}
    </li>
  )
}
