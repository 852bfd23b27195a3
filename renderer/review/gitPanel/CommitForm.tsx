/** What goes into the next commit, and what the last ones were. It looks like the composer next to it. */
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import type { GitStatus } from '#core/engine/git.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { ChevronDownIcon, ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import type { ReviewGit } from '#renderer/review/changes/useReviewGitStatus.ts'
import { useCommentScope, usePendingComments } from '#renderer/review/comments/useFileComments.ts'
import { GitHistory } from './GitHistory.tsx'
import { useCommitMessage } from './commitMessage.ts'
import styles from './gitPanel.module.css'
import { pushRemote } from './pushRemote.ts'
import { type GitFileGroups, hasConflicts, isMergeSolved } from './rows.ts'
import type { GitActions } from './useGitActions.ts'
import { useGitWork } from './work.ts'

/**
 * Limits what a person can type or paste into the field. The browser does not apply it to text
 * that is set by code.
 */
const longest = 4000

interface CommitFormProps {
  git: ReviewGit
  status: GitStatus
  groups: GitFileGroups
  actions: GitActions
  /** The review shows only some of the changed files. */
  isPart: boolean
  /**
   * Until this is true the line about files outside the review is held back, even if `others`
   * already has some.
   */
  scopeSettled: boolean
  /**
   * Null leaves the count of other files in place but without a button to show them.
   */
  onShowOthers: (() => void) | null
}

/**
 * Brings together the file groups, the kept message and the shared work store to decide whether
 * one may write, whether one may commit, and which note explains why not. With no files in the
 * review and no merge to end, only a short line with the history button remains.
 */
export function CommitForm({
  git,
  status,
  groups,
  actions,
  isPart,
  scopeSettled,
  onShowOthers,
}: CommitFormProps): ReactNode {
  const { files, staged, changed, others, otherStaged } = groups
  const busy = useGitWork(({ busy }) => busy)
  const message = useCommitMessage(status)
  const [showsHistory, setHistory] = useState(false)
  // Changes only the look of the commit button: while comments wait to be sent, it steps back from
  // primary to glass. Committing stays possible.
  const hasComments = usePendingComments(useCommentScope()).length > 0
  const noteId = useId()

  // A merge whose conflicts are solved can be committed with nothing staged, so it opens the form
  // where an empty stage would otherwise close it.
  const endsMerge = isMergeSolved(status)
  // Files staged outside the review close the form too, because `actions.commit` gets a message
  // and no paths, and so could not leave them out. Two files staged here and one elsewhere means
  // closed; none staged anywhere in a solved merge means open.
  const isClosed = (staged.length === 0 && !endsMerge) || otherStaged.length > 0
  /** Who has staged all goes on with the message: the button is gone by then. */
  const field = useRef<HTMLTextAreaElement>(null)
  // A ref, since it only carries a wish from the press to the later effect and should not cause a
  // render.
  const goesOn = useRef(false)
  // The field is disabled while the form is closed and cannot take focus then, so this waits until
  // `isClosed` has turned false and been rendered. Focus on the body means that it was lost with
  // the button; if the person has moved elsewhere meanwhile, it is left there.
  useEffect(() => {
    if (isClosed || !goesOn.current) return
    goesOn.current = false
    if (document.activeElement === document.body) field.current?.focus()
  }, [isClosed])

  const inConflict = hasConflicts(status)
  // Stricter than `isClosed`: during a conflict or other git work one can go on writing the
  // message, but not commit it.
  const canCommit = !isClosed && !inConflict && message.text.trim() !== '' && busy === null
  async function commit() {
    // The key chord gets here without the button, so its disabled state alone would not hold a
    // commit back.
    if (!canCommit) return
    // Must come before the wait, so that the message store knows a commit is under way while the
    // person may still be typing. `finish` follows only on success, and after a failure the text
    // is not given up.
    message.begin()
    // Hooks take their time: what was written meanwhile is for the next one.
    if (await actions.commit(message.text.trim())) message.finish(message.text)
  }
  function onKeyDown(event: KeyboardEvent) {
    // Enter alone still makes a new line; only with Ctrl or Cmd does it commit. An Enter that
    // confirms a word in an input method is left to that method.
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isComposing(event.nativeEvent)) return
    event.preventDefault()
    void commit()
  }

  // Names each file that blocks the commit from outside the review, as in "a.ts, b.ts". With no
  // such file it counts as false below and `about` decides the note.
  const elsewhere = otherStaged.map(({ path }) => path).join(', ')
  // The order matters: a conflict is named before all else because it bars the commit, and a
  // solved merge comes before the empty stage because there an empty stage is no obstacle.
  const about = inConflict
    ? 'review.git.commit_conflicts'
    : endsMerge
      ? 'review.git.commit_merge'
      : staged.length === 0
        ? 'review.git.commit_none'
        : null
  // Files staged elsewhere go before any other reason. Without a reason the note is null, and the
  // field then has no description to point to.
  const note = elsewhere
    ? translate('common.pair', { a: translate('review.git.state.staged'), b: elsewhere })
    : about && translate(about)
  // Only explains why pushing is not possible and does not stop a commit. A missing remote is
  // named first, even when the head is detached as well.
  const noPush = !pushRemote(status) ? 'review.git.push_none' : status.detached ? 'review.git.push_detached' : null
  const Chevron = showsHistory ? ChevronDownIcon : ChevronRightIcon
  // Made once because both layouts below use it, though only one is drawn at a time. Its state
  // lives in this component, so an open history stays open when the last file is committed and the
  // layout changes.
  const history = (
    <Button
      variant="ghost"
      data-size="compact"
      className={styles.history}
      aria-expanded={showsHistory}
      onClick={() => setHistory(!showsHistory)}
    >
      {translate('review.git.history')}
      <Chevron size={12} />
    </Button>
  )
  return (
    <>
      {scopeSettled && others.length > 0 && (
        <div className={styles.others}>
          {translatePlural('review.git.others', others.length)}
          {onShowOthers && (
            <Button variant="ghost" data-size="compact" onClick={onShowOthers}>
              {translate('review.git.show_others')}
            </Button>
          )}
        </div>
      )}
      {files.length === 0 && !endsMerge ? (
        <div className={styles.others}>
          {others.length === 0 && translate('review.git.clean')}
          {history}
        </div>
      ) : (
        <div className={`raised ${styles.write}`}>
          <textarea
            ref={field}
            rows={3}
            maxLength={longest}
            aria-label={translate('review.git.commit_message')}
            aria-describedby={note ? noteId : undefined}
            placeholder={translate('review.git.commit_message')}
            disabled={isClosed}
            value={message.text}
            onChange={({ target }) => message.write(target.value)}
            onKeyDown={onKeyDown}
          />
          {note && (
            <p id={noteId} className={styles.note}>
              {note}
            </p>
          )}
          <div className={styles.controls}>
            {changed.length > 0 && (
              <Button
                variant="ghost"
                data-size="compact"
                loading={busy === 'stage_all'}
                disabled={busy !== null}
                focusableWhenDisabled
                onClick={() => {
                  // Set before the work starts, so that the wish is already there when the new
                  // status opens the form.
                  goesOn.current = true
                  // Null stands for the whole scope. When the review shows only some of the
                  // changed files, their list is passed so that the others stay unstaged.
                  void actions.stageAllInScope(isPart ? changed : null)
                }}
              >
                {translate('review.git.stage_all')}
              </Button>
            )}
            {staged.length > 0 && (
              <Button
                variant="ghost"
                data-size="compact"
                loading={busy === 'unstage_all'}
                disabled={busy !== null}
                focusableWhenDisabled
                onClick={() => void actions.unstageAllInScope(isPart ? staged : null)}
              >
                {translate('review.git.unstage_all')}
              </Button>
            )}
            {noPush && <span className={styles.noPush}>{translate(noPush)}</span>}
            {history}
            <Button
              variant={hasComments ? 'glass' : 'primary'}
              loading={busy === 'commit'}
              disabled={!canCommit}
              focusableWhenDisabled
              onClick={() => void commit()}
            >
              {translate('review.git.commit')}
            </Button>
          </div>
        </div>
      )}
      {showsHistory && <GitHistory scope={git.scope} status={status} />}
    </>
  )
}
