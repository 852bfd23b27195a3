/*
 * Shows the branch of a conversation's folder and lets a person move to another branch or another
 * worktree. useCheckout supplies status and worktrees, from which the rows of the list and the
 * targets of the keyboard shortcut are derived on each render. A chosen branch goes through
 * choose, which may ask first, and then switchTo; a chosen worktree goes through goTo, which opens
 * its conversation or creates one. Both share one busy flag that disables the controls while a
 * request runs.
 */
import { type ReactNode, useRef, useState } from 'react'
import pill from '#renderer/composer/permissions/pill.module.css'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { describeHead } from '#renderer/foundation/workspace/head.ts'
import { resolveGitScope, switchGitBranch } from '#renderer/foundation/workspace/git.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { ChevronDownIcon, GitBranchIcon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import { PopoverContent, PopoverRoot, PopoverTrigger } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { openNewWorkspaceDialog } from '#renderer/sidebar/workspace/dialogs.ts'
import { BranchList } from './BranchList.tsx'
import styles from './branch.module.css'
import { useCheckout } from './useCheckout.ts'
import { useWorktreeCycleKeys } from './useCycleKeys.ts'
import { WorktreeList } from './WorktreeList.tsx'
import { headLabel, worktreeRows, type WorktreeRow, worktreeSessionTargets } from './worktreeRows.ts'

interface BranchPillProps {
  threadId: string
  activeId: string
  workspace: string | null
}

/** Names the branch of the conversation's folder. Opened, it leads to other branches, and to the work in other worktrees. */
export function BranchPill({ threadId, activeId, workspace }: BranchPillProps): ReactNode {
  useLocale()
  const { api, state } = useHost()
  const { conversations, homeId, open, createIn, refresh, refreshChanges } = useApp()
  const toasts = useToastManager()
  // A conversation without a folder of its own is shown with the window's folder.
  const folder = workspace ?? state.workspace
  const { status, worktrees, read } = useCheckout(threadId, folder)
  const { rows: summaries, reload } = useThreadSummaries(api, state.engine.state === 'ready')
  const [isOpen, setOpen] = useState(false)
  const [isBusy, setBusy] = useState(false)
  /** A branch to which changed files would come along, of the conversation that was open then. */
  const [question, setQuestion] = useState<{ threadId: string; branch: string } | null>(null)
  // The question is tied to its conversation: after a move to another one the dialog is hidden, so
  // a confirmation can't switch the branch of the wrong conversation.
  const asked = question?.threadId === threadId ? question.branch : null
  const search = useRef<HTMLInputElement>(null)

  const sessions = { conversations, summaries, homeId, activeId }
  const rows = worktreeRows(worktrees, folder, sessions)
  // Rows are what the list shows; targets are the conversations that the keys step through, and
  // they carry the state shown beside a row.
  const targets = worktreeSessionTargets(worktrees, folder, sessions)
  // Has to stay above the early return, because React needs the same hooks in the same order on
  // each render.
  useWorktreeCycleKeys(targets, open)
  // Without a usable status there is no pill, and the action that clicks it finds nothing.
  if (!status) return null

  const branch = status.detached ? null : (status.branch ?? null)
  const head = describeHead(status)
  const name = head.name ?? headLabel(status.head)
  // A single row is worth a list only if it is another worktree without a conversation. Two or
  // more rows are always listed.
  const hasWorktrees = rows.length > 1 || rows.some((row) => !row.current && !row.sessionId)
  // The current folder is a linked worktree, not the main checkout. The pill says so with a badge
  // only while the list, which would show it too, is left out.
  const isLinked = rows.some((row) => row.current && !row.main)
  // The conversation in view is left out, so the mark on the pill tells of work waiting elsewhere.
  const needsPerson = targets.some((target) => !target.active && target.state === 'needs_you')

  async function switchTo(next: string) {
    // Keeps a second choice from sending another request while the first is under way.
    if (isBusy || !status || !state.workspace) return
    setBusy(true)
    // The scope comes from the conversation and the window's folder, just as useCheckout resolves
    // it for reading, so the switch is aimed at the checkout whose status is shown.
    const scope = await resolveGitScope(api, threadId, state.workspace)
    // The status goes along so that the request can name the head it was based on; the last
    // argument says that no branch is to be created.
    const told = await switchGitBranch(api, scope, status, next, false)
    setBusy(false)
    // The question closes whatever the answer was; a refusal is told by a toast instead.
    setQuestion(null)
    // Also after a refusal: it may be another state by now.
    void refreshChanges()
    // An empty message from git is replaced by a general text. The return also skips the refresh
    // below, which is wanted only after a real switch.
    if (!told.ok) return void toasts.add({ title: told.message || translateLive('branch_pill.switch_failed') })
    toasts.add({ title: translateLive('branch_pill.switched', { branch: next }) })
    void refresh()
  }

  function choose(next: string) {
    setOpen(false)
    // Choosing the current branch just closes the popover. With a detached head the current branch
    // is null, so any name leads to a switch.
    if (next === branch) return
    // One changed file is enough to ask; with none the switch starts at once.
    if (status && status.files.length > 0) setQuestion({ threadId, branch: next })
    else void switchTo(next)
  }

  async function goTo({ current, sessionId, path }: WorktreeRow) {
    setOpen(false)
    // The popover is already closed, and there is nowhere to go from the current worktree.
    if (current) return
    // A conversation that exists is opened as it is. Only a worktree without one gets past this
    // line and has one created in its path.
    if (sessionId) return open(sessionId)
    setBusy(true)
    const id = await createIn(path)
    setBusy(false)
    // No id means that no conversation came about, so the path is named in a toast. On success
    // nothing is left to do here.
    if (!id) toasts.add({ title: translateLive('workspace.thread_failed', { path }) })
  }

  function change(next: boolean) {
    setOpen(next)
    // Both reads belong to opening, not closing. They aren't awaited: the popover shows what is
    // known and is updated when the answers come.
    if (!next) return
    void read()
    void reload()
  }

  return (
    <>
      <PopoverRoot open={isOpen} onOpenChange={change}>
        <PopoverTrigger
          disabled={isBusy}
          // It has the focus again by then.
          focusableWhenDisabled
          render={
            <button
              type="button"
              className={joinClasses(pill.pill, styles.pill)}
              aria-label={`${translate('branch_pill.label')}: ${[head.state, name].filter(Boolean).join(' ')}`}
              data-branch-pill=""
            >
              <GitBranchIcon size={14} />
              {head.state && <span className={styles.badge}>{head.state}</span>}
              <bdi className="cut">{name}</bdi>
              {needsPerson && <StateGlyph state="needs-you" size={14} />}
              {isLinked && !hasWorktrees && <span className={styles.badge}>{translate('branch_pill.worktree')}</span>}
              <ChevronDownIcon size={12} className={pill.chevron} />
            </button>
          }
        />
        <PopoverContent
          className={joinClasses(classes.overlay, classes.anchored, styles.branches)}
          aria-label={translate('branch_pill.label')}
          side="bottom"
          align="end"
          sideOffset={6}
          collisionPadding={8}
          initialFocus={search}
        >
          {hasWorktrees && (
            <WorktreeList rows={rows} targets={targets} status={status} disabled={isBusy} onChoose={goTo} />
          )}
          <BranchList ref={search} status={status} worktrees={worktrees} folder={folder} onChoose={choose} />
          <hr />
          <button
            type="button"
            className={classes.action}
            data-branch-new-worktree=""
            onClick={() => {
              setOpen(false)
              openNewWorkspaceDialog()
            }}
          >
            <PlusIcon />
            {translate('branch_pill.new_worktree')}
          </button>
        </PopoverContent>
      </PopoverRoot>
      <ModalDialog
        open={asked !== null}
        onOpenChange={(open) => open || isBusy || setQuestion(null)}
        title={translate('review.git.switch.title', { branch: asked ?? '' })}
        description={translate('review.git.switch.body', { branch: asked ?? '', count: status.files.length })}
        closeLabel={translate('action.close')}
        actions={
          <>
            <Button variant="ghost" disabled={isBusy} onClick={() => setQuestion(null)}>
              {translate('action.cancel')}
            </Button>
            <Button variant="primary" loading={isBusy} onClick={() => asked && void switchTo(asked)}>
              {translate('review.git.switch.confirm')}
            </Button>
          </>
        }
      />
    </>
  )
}
