/** Says one thing about one place, at once. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useHost, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { quoted } from '#renderer/review/comments/message.ts'
import styles from './feedback.module.css'
import {
  closeReviewFeedback,
  isReviewFeedbackOpen,
  type ReviewFeedbackRequest,
  useReviewFeedbackRequest,
} from './request.ts'
import { type Feedback, reviewFeedbackOwner, useFeedback } from './sendFeedback.ts'

const longest = 4000

/**
 * Only the end is trimmed, so the indentation of the first line survives: '  old  ' becomes '
 * old'. A selection wins over the text of the request. Blank text gives '', which drops the quote
 * from both the message and the dialog.
 */
const quoteOf = ({ selection, text }: ReviewFeedbackRequest) => (selection || text).trimEnd()

/**
 * Joins heading, quote and trimmed comment with a blank line between them. With a null line the
 * remark is about the whole file, and the heading gets only the path.
 */
export function composeReviewFeedback(request: ReviewFeedbackRequest, comment: string): string {
  const { path, line } = request
  const heading =
    line === null
      ? translate('review.feedback.message_file', { path })
      : translate('review.feedback.message', { path, line: `${line}` })
  const quote = quoteOf(request)
  return [heading, ...(quote ? [quoted(quote)] : []), comment.trim()].join('\n\n')
}

/** What was asked for in one conversation is never said in another. */
export function ReviewFeedbackHost(): ReactNode {
  const request = useReviewFeedbackRequest()
  const feedback = useFeedback()
  // When the owner changes, the cleanup of the effect below closes the request, and the key gives
  // the dialog a fresh instance, so that sending, problem and tried don't carry over. The cleanup
  // also runs on unmount.
  const owner = useHost(({ state }) => reviewFeedbackOwner(state, feedback?.conversation ?? null))
  // biome-ignore lint/correctness/useExhaustiveDependencies: with its owner a request goes too
  useEffect(() => closeReviewFeedback, [owner])
  return request && feedback && <ReviewFeedbackDialog key={owner} request={request} feedback={feedback} />
}

function ReviewFeedbackDialog({
  request,
  feedback,
}: {
  request: ReviewFeedbackRequest
  feedback: Feedback
}): ReactNode {
  useLocale()
  const { path, line } = request
  const name = useVuzezStatus(({ name }) => name)
  const toasts = useToastManager()
  // The array goes through JSON so that its parts can't run into each other and a null line stays
  // distinct from a number. The quoted text isn't part of the key: two selections on the same line
  // share one.
  const { text, write, finish } = useKeptText(JSON.stringify(['feedback', feedback.conversation, path, line]))
  const [sending, setSending] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  /** The same words leave again under the same key. */
  const tried = useRef({ text: '', key: '' })

  // Closing the dialog doesn't cancel this; it runs on to its end. Here text is the value from the
  // render that it was called from, so finish gets what was sent and not what was typed since.
  async function send() {
    const comment = text.trim()
    if (!comment || sending) return
    setProblem(null)
    setSending(true)
    // A failed send leaves tried as it is, so pressing again with the same words repeats the key.
    // Other words get a new one. Only the last attempt is remembered: sending A, then B, then A
    // again makes three keys. The first send makes one too, because a comment that gets here is
    // never ''.
    if (tried.current.text !== comment) tried.current = { text: comment, key: newOperationKey() }
    const result = await feedback.send(composeReviewFeedback(request, comment), tried.current.key)
    setSending(false)
    if (!result.ok) {
      setProblem(result.message)
      // Nobody reads it in a dialog that is closed.
      if (result.message && !isReviewFeedbackOpen(request)) toasts.toaster.error(result.message)
      return
    }
    finish(text)
    // By now another one may be open.
    if (isReviewFeedbackOpen(request)) closeReviewFeedback()
    toasts.add({ title: translate('review.feedback.sent', { name }), data: { tone: 'success' } })
  }

  const quote = quoteOf(request)
  return (
    <ModalDialog
      open
      onOpenChange={(open) => !open && closeReviewFeedback()}
      title={translate('review.feedback.title', { name })}
      description={line === null ? path : translate('review.feedback.about', { path, line })}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        <>
          <Button onClick={closeReviewFeedback}>{translate('action.cancel')}</Button>
          <Button
            variant="primary"
            loading={sending}
            disabled={!text.trim()}
            focusableWhenDisabled
            data-feedback-send=""
            onClick={send}
          >
            {translate('review.feedback.send')}
          </Button>
        </>
      }
    >
      {quote && (
        <pre className={styles.quote} data-feedback-quote="">
          {quote}
        </pre>
      )}
      <TextArea
        ref={field}
        label={translate('review.feedback.label')}
        rows={4}
        maxLength={longest}
        value={text}
        error={problem}
        data-feedback-input=""
        onValueChange={write}
        onKeyDown={(event) => {
          // Plain Enter stays a line break, and an Enter that confirms an input method's
          // composition doesn't send. The shortcut doesn't go through the button and its disabled
          // state, so send has to turn away blank text itself.
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.nativeEvent.isComposing) return
          event.preventDefault()
          void send()
        }}
      />
    </ModalDialog>
  )
}
