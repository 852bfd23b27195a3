/** Git at the foot of the review: one line at rest, from which one commits. */
import { type ReactNode, useEffect, useId, useLayoutEffect } from 'react'
import type { GitStatus } from '#core/engine/git.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ChevronUpIcon, RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { ReviewGit } from '#renderer/review/changes/useReviewGitStatus.ts'
import { BranchMenu } from './BranchMenu.tsx'
import { CommitForm } from './CommitForm.tsx'
import { GitQuestionDialog } from './GitQuestionDialog.tsx'
import styles from './gitPanel.module.css'
import { pushRemote } from './pushRemote.ts'
import { groupGitFiles, isMergeSolved } from './rows.ts'
import { useDoubt } from './useDoubt.ts'
import { type GitActions, useGitActions } from './useGitActions.ts'
import { changeGitWork, enterGitWork, useGitWork } from './work.ts'

export interface ReviewGitPanelProps {
  git: ReviewGit
  /** The files that the review shows, where that isn't all of them. */
  scopedPaths: readonly string[] | null
  /** These are all that there will be. */
  scopeSettled: boolean
  /** Shows all that git knows of. */
  onShowOthers: (() => void) | null
}

/**
 * Decides whether there is anything to show and leaves what needs a status to `Panel`. The order
 * counts: an empty review hides even the notice of a failure.
 */
export function ReviewGitPanel(props: ReviewGitPanelProps): ReactNode {
  useLocale()
  const { git, scopedPaths } = props
  const { scope, status, unavailable, refresh } = git
  // Runs before the browser paints, so that the shared work is set to this scope before the panel
  // is seen. A function returned by `enterGitWork` would be run by React as the cleanup, on
  // another scope or when the panel goes. It has to stand above the early returns, as each hook
  // must.
  useLayoutEffect(() => enterGitWork(scope), [scope])

  // Empty means that the review shows no files; null means that it shows all of them, and passes.
  if (scopedPaths?.length === 0) return null
  // Git may fail to answer, or answer that it has no status. Both get the same notice and the same
  // way to try again.
  if (unavailable || status?.status_unavailable) {
    const again = { label: translate('action.try_again'), onPress: () => void refresh() }
    return (
      <footer className={styles.git}>
        <Notice tone="warning" className={styles.notice} action={again}>
          {translate('review.git.unavailable')}
        </Notice>
      </footer>
    )
  }
  // Draws nothing before the first status. Passing `status` again hands on the checked value, so
  // `Panel` needn't ask for null.
  return status && <Panel {...props} status={status} />
}

/**
 * The actions are made once here and given to the branch menu, the push button, the form and the
 * question. What is under way, said or opened comes from the shared work instead, which is how the
 * boxes beside the files know that one is committing.
 */
function Panel({
  git,
  status,
  scopedPaths,
  scopeSettled,
  onShowOthers,
}: ReviewGitPanelProps & { status: GitStatus }): ReactNode {
  const actions = useGitActions(git)
  // What the review lists comes from there, and git is asked again whenever that was read.
  const refreshChanges = useApp(({ refreshChanges }) => refreshChanges)
  useDoubt(git)
  const busy = useGitWork(({ busy }) => busy)
  // The line that shows this stays in the page while it is empty, because screen readers announce
  // a change reliably only in a live region that is already there. A problem makes it an alert.
  const said = useGitWork(({ said }) => said)
  const committing = useGitWork(({ committing }) => committing)
  const groups = groupGitFiles(status.files, scopedPaths)
  const region = useId()

  // Who stages a file is about to commit it, and so is who has solved the last conflict.
  const stagedCount = groups.staged.length
  const endsMerge = isMergeSolved(status)
  // Runs when one of the two values changes, not in each render, so one can fold the form away
  // while files are staged. Going from 1 staged file to 2, or from 2 to 1, opens it again; going
  // to 0 doesn't close it. Files staged outside the review don't count.
  useEffect(() => {
    if (stagedCount > 0 || endsMerge) changeGitWork({ committing: true })
  }, [stagedCount, endsMerge])

  // Either number may be missing. With both missing no distance is drawn; with 2 ahead and nothing
  // told of behind, the line says 2 and 0.
  const { ahead = null, behind = null } = status
  const Chevron = committing ? ChevronDownIcon : ChevronUpIcon
  return (
    <section className={styles.git} aria-label={translate('review.git.heading')} aria-busy={busy !== null || undefined}>
      <div className={styles.bar}>
        <BranchMenu status={status} actions={actions} />
        {(ahead !== null || behind !== null) && (
          <span className={styles.ahead}>
            {translate('review.git.ahead_behind', {
              ahead: formatNumber(ahead ?? 0),
              behind: formatNumber(behind ?? 0),
            })}
          </span>
        )}
        <IconButton
          data-size="compact"
          className={styles.later}
          label={translate('review.git.refresh')}
          icon={<RefreshIcon size={14} />}
          disabled={busy !== null}
          focusableWhenDisabled
          onClick={() => void refreshChanges()}
        />
        <PushButton status={status} actions={actions} />
        <Button
          variant="ghost"
          data-size="compact"
          aria-expanded={committing}
          aria-controls={region}
          onClick={() => changeGitWork({ committing: !committing })}
        >
          {translate('review.git.more')}
          <Chevron size={12} />
        </Button>
      </div>
      <div id={region} hidden={!committing}>
        {committing && (
          <CommitForm {...{ git, status, groups, actions, scopeSettled, onShowOthers }} isPart={scopedPaths !== null} />
        )}
      </div>
      <p className={styles.said} role={said?.tone === 'problem' ? 'alert' : 'status'} data-tone={said?.tone}>
        {said?.text}
      </p>
      <GitQuestionDialog actions={actions} />
    </section>
  )
}

function PushButton({ status, actions }: { status: GitStatus; actions: GitActions }): ReactNode {
  const busy = useGitWork(({ busy }) => busy)
  const noteId = useId()
  const remote = pushRemote(status)
  const { branch, detached, ahead, behind, named_push } = status
  // There is no button without a clear target: two remotes of which none is `origin` give no
  // remote, and a detached head has no branch to name.
  if (!remote || !branch || detached) return null
  // Asks for the type and not for truth, since 0 ahead is also an answer and means that the branch
  // follows another. When it follows none, the push is told so by its second argument.
  const follows = typeof ahead === 'number' || typeof behind === 'number'
  // For a branch that follows another, only a plain true of `named_push` will do: with 0 ahead and
  // `named_push` missing, the button is off and the note says why. A branch that follows none
  // isn't held back by it.
  const isUnsafe = follows && named_push !== true
  return (
    <>
      <Button
        variant="ghost"
        data-size="compact"
        className={styles.push}
        loading={busy === 'push'}
        disabled={busy !== null || isUnsafe}
        focusableWhenDisabled
        aria-describedby={isUnsafe ? noteId : undefined}
        onClick={() => void actions.push(remote, !follows)}
      >
        <span className="cut">{translate('review.git.push_to', { target: `${remote}/${branch}` })}</span>
      </Button>
      {isUnsafe && (
        <p id={noteId} className={styles.unsafe}>
          {translate('review.git.push_unavailable')}
        </p>
      )}
    </>
  )
}
