/** The comments that wait to be sent, on the ground of the person's own messages. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useApp, useHost, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ChevronRightIcon, CloseIcon, PendingCommentIcon } from '#renderer/kit/icons/icons.ts'
import { focusNeighbourOf } from '#renderer/kit/layout/pieces/focusNeighbour.ts'
import { useFocusPassedOn } from '#renderer/kit/layout/pieces/useFocusPassedOn.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { type FilePlace, readReviewFileText } from '#renderer/review/changes/fileDiff.ts'
import { useFeedback } from '#renderer/review/feedback/sendFeedback.ts'
import styles from './comments.module.css'
import { pendingCommentRef } from './message.ts'
import { dropPendingComments, movePendingComments, type PendingReviewComment } from './pending.ts'
import { sendComments } from './sendComments.ts'
import { useCommentScope, usePendingComments } from './useFileComments.ts'

interface PendingCommentsBarProps {
  /** Where the files can be read; null where they can't. */
  place: FilePlace | null
  onJump(path: string, line: number): void
}

export function PendingCommentsBar(props: PendingCommentsBarProps): ReactNode {
  const scope = useCommentScope()
  const comments = usePendingComments(scope)
  // Without a scope or a comment nothing is rendered. The `key` mounts a new bar for another
  // scope, so that an opened list, a running send or a problem of one conversation doesn't show up
  // in the next.
  return scope !== null && comments.length > 0 && <Bar key={scope} {...props} {...{ scope, comments }} />
}

interface BarProps extends PendingCommentsBarProps {
  scope: string
  comments: readonly PendingReviewComment[]
}

function Bar({ scope, comments, place, onJump }: BarProps): ReactNode {
  useLocale()
  // Runs whether the list is open or not: the line numbers go into the message too, so they must
  // follow the file even while nobody looks at them.
  useMovedLines(scope, comments, place)
  const name = useVuzezStatus(({ name }) => name)
  const feedback = useFeedback()
  const toasts = useToastManager()
  const isHere = useIsHere()
  const [expanded, setExpanded] = useState(false)
  const [sending, setSending] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const bar = useRef<HTMLElement>(null)
  // With the last comment it goes, whoever has taken that away.
  useFocusPassedOn(bar)

  async function send() {
    // Holds back a second press while the first is under way. `sending` is the value of the last
    // render.
    if (!feedback || sending) return
    setSending(true)
    setProblem(null)
    // The list isn't handed over: `sendComments` reads the store itself after saving, so what
    // leaves can differ from what this render has shown.
    const result = await sendComments(scope, feedback)
    setSending(false)
    // Sent comments have left the store by now, and the bar goes with the last of them, so success
    // is told in a toast. `isHere` is asked after the wait, not at the press. A failure without a
    // message shows nothing in either place.
    if (result.ok) toasts.add({ title: translate('review.feedback.sent', { name }), data: { tone: 'success' } })
    else if (isHere()) setProblem(result.message)
    else if (result.message) toasts.toaster.error(result.message)
  }

  // Names the section in both states, and is the button's text only while the list is closed.
  const title = translatePlural('review.pending.review', comments.length)
  const Chevron = expanded ? ChevronDownIcon : ChevronRightIcon
  return (
    <section ref={bar} className={styles.unsent} aria-label={title}>
      <div className={styles.bar}>
        <PendingCommentIcon size={16} />
        <button
          type="button"
          className={styles.unfolds}
          data-ring="inside"
          aria-expanded={expanded}
          onClick={() => setExpanded(!expanded)}
        >
          {expanded ? translate('review.pending.hide') : title}
          <Chevron size={12} />
        </button>
        {expanded && (
          <Button variant="ghost" disabled={sending} onClick={() => dropPendingComments(scope, comments)}>
            {translate('review.pending.clear')}
          </Button>
        )}
        <Button variant="primary" loading={sending} onClick={send}>
          {translatePlural('review.pending.send', comments.length)}
        </Button>
      </div>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      {expanded && (
        <ol className="scroll">
          {comments.map((comment) => (
            <Comment key={comment.id} {...{ scope, comment, sending, onJump }} />
          ))}
        </ol>
      )}
    </section>
  )
}

/** The agent goes on writing while one reads. */
function useMovedLines(scope: string, comments: readonly PendingReviewComment[], place: FilePlace | null) {
  const api = useHost(({ api }) => api)
  const changesRead = useApp(({ changesRead }) => changesRead)
  // Another one may have been begun before the file was changed.
  const paths = JSON.stringify(comments.map(({ path }) => path))
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reading of the changes is a reason to look
  useEffect(() => {
    // With no place to read from, the comments keep the lines they have.
    if (!place) return
    let isOver = false
    // `paths` is a string so that it compares by value: moving comments makes a new array but
    // leaves the paths alike, and the effect doesn't run again by its own doing. The set reads a
    // file with three comments once, as `movePendingComments` takes along all that lie on that
    // path.
    for (const path of new Set(JSON.parse(paths) as string[])) {
      void readReviewFileText(api, path, place).then((text) => {
        // A slow answer from an earlier reading would put comments back to older lines, so it is
        // dropped once the effect has been cleaned up. A file that gave no text leaves its
        // comments where they are.
        if (!isOver && text !== null) movePendingComments(scope, path, text)
      })
    }
    return () => {
      isOver = true
    }
  }, [api, scope, paths, place, changesRead])
}

interface CommentProps extends Pick<PendingCommentsBarProps, 'onJump'> {
  scope: string
  comment: PendingReviewComment
  /**
   * Locks removal while a message is on its way, since this comment may already be part of it.
   * Jumping stays possible.
   */
  sending: boolean
}

function Comment({ scope, comment, sending, onJump }: CommentProps): ReactNode {
  const { path, startLine, endLine, snippet, text } = comment
  const jump =
    startLine === endLine
      ? translate('review.pending.jump', { path, line: `${startLine}` })
      : translate('review.pending.jump_range', { path, start: `${startLine}`, end: `${endLine}` })
  return (
    <li>
      <button type="button" aria-label={jump} onClick={() => onJump(path, startLine)}>
        {pendingCommentRef(comment)}
      </button>
      <IconButton
        data-size="compact"
        label={translate('review.pending.remove')}
        icon={<CloseIcon size={14} />}
        disabled={sending}
        onClick={({ currentTarget }) => {
          // The focus has to move first: dropping the comment takes this `li` off the page, with
          // the pressed button in it.
          focusNeighbourOf(currentTarget.closest('li')!)
          dropPendingComments(scope, [comment])
        }}
      />
      {snippet && <pre>{snippet}</pre>}
      <p dir="auto">{text}</p>
    </li>
  )
}
