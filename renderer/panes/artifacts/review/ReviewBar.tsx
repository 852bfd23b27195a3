/** What the person answers to an artifact: all their comments, or that the agent may go on. */
import { type ReactNode, useState } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import styles from '#renderer/panes/artifacts/artifacts.module.css'
import { type PendingReviewComment, removePendingComments } from '#renderer/review/comments/pending.ts'
import { sendComments } from '#renderer/review/comments/sendComments.ts'
import type { FeedbackResult } from '#renderer/review/feedback/sendFeedback.ts'
import { proceedMessage, reviewFeedbackMessage } from './messages.ts'
import type { Saying } from './useSaying.ts'

interface ReviewBarProps {
  title: string
  scope: string
  comments: readonly PendingReviewComment[]
  saying: Saying
}

export function ReviewBar({ title, scope, comments, saying }: ReviewBarProps): ReactNode {
  // Says which of the two sendings is under way, so that only its own button shows it is loading.
  const [busy, setBusy] = useState<'comments' | 'proceed' | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const { say, find } = saying

  // Both buttons go through here, so they share one busy state and one place for a problem. A new
  // attempt clears the old problem first.
  async function send(what: 'comments' | 'proceed', run: () => Promise<FeedbackResult>) {
    // While comments are being sent the button to proceed isn't disabled, and the other way round.
    // This check is what drops a press on it.
    if (busy) return
    setBusy(what)
    setProblem(null)
    const result = await run()
    setBusy(null)
    if (!result.ok) setProblem(result.message)
  }
  // The message is written from the comments that sendComments hands back as `all`, not from the
  // prop. Its key is passed on to say. Proceeding gives no key, and its message is made from the
  // title alone: waiting comments don't go with it.
  const sendAll = () =>
    sendComments(scope, { find, send: (text, key) => say(text, 'append', key) }, (all) =>
      reviewFeedbackMessage(title, all),
    )
  // Removes by id just the comments that this render shows. The button is disabled while anything
  // is being sent, so comments can't be cleared in the middle of their own sending.
  const clear = () =>
    removePendingComments(
      scope,
      comments.map(({ id }) => id),
    )
  // With no comments only the button to proceed is left, since counting, clearing and sending need
  // at least one.
  return (
    <fieldset className={styles.foot} aria-label={translate('artifacts.review_actions')} data-artifact-review-bar="">
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      <div className={styles.bar}>
        {comments.length > 0 && (
          <>
            <span data-artifact-comment-count="" className={styles.state}>
              {translatePlural('review.line.comments', comments.length)}
            </span>
            <Button variant="ghost" disabled={busy !== null} data-artifact-clear-comments="" onClick={clear}>
              {translate('artifacts.clear_comments')}
            </Button>
          </>
        )}
        <span className={styles.space} />
        {comments.length > 0 && (
          <Button
            variant="ghost"
            loading={busy === 'comments'}
            data-artifact-send-comments=""
            onClick={() => void send('comments', sendAll)}
          >
            {translate('artifacts.send_comments', { count: formatNumber(comments.length) })}
          </Button>
        )}
        <Button
          variant="primary"
          loading={busy === 'proceed'}
          data-artifact-proceed=""
          onClick={() => void send('proceed', () => say(proceedMessage(title), 'append'))}
        >
          {translate('artifacts.proceed')}
        </Button>
      </div>
    </fieldset>
  )
}
