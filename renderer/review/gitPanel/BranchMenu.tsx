/*
 * Shows the checked-out branch as a button whose menu switches to another branch or opens a dialog
 * for a new one. The git work itself is done by the `actions` handed in, while the shared work
 * store tells what is running and what was last said about it. The menu button is locked while any
 * work runs, and the dialog reads the same store for its spinner and its error. The dialog exists
 * only while a name is being asked for, so each opening starts with an empty field and no error.
 */
import { type FormEvent, type ReactNode, useRef, useState } from 'react'
import type { GitStatus } from '#core/engine/git.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { headText } from '#renderer/foundation/workspace/head.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { ChevronDownIcon, GitBranchIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { switchableBranches } from '#renderer/sidebar/workspace/branch/BranchList.tsx'
import { useWorktrees } from '#renderer/sidebar/workspace/branch/useCheckout.ts'
import styles from './gitPanel.module.css'
import type { GitActions } from './useGitActions.ts'
import { useGitWork } from './work.ts'

/** The branch that is checked out, and the ways to others. */
export function BranchMenu({ status, actions }: { status: GitStatus; actions: GitActions }): ReactNode {
  const busy = useGitWork(({ busy }) => busy)
  const [isNaming, setNaming] = useState(false)
  // When headText has no name to give, the text for a detached head takes its place, both on the
  // button and in its spoken label.
  const name = headText(status) ?? translate('review.git.detached')
  return (
    <>
      <Menu
        side="top"
        trigger={
          <Button
            variant="ghost"
            data-size="compact"
            className={styles.branch}
            disabled={busy !== null}
            aria-label={`${translate('review.git.branch_label')}: ${name}`}
            icon={<GitBranchIcon size={16} />}
          >
            <span className="cut">{name}</span>
            <ChevronDownIcon size={12} />
          </Button>
        }
      >
        <OtherBranches status={status} actions={actions} />
        <MenuItem label={translate('review.git.new_branch')} onClick={() => setNaming(true)} />
      </Menu>
      {isNaming && <NewBranch create={actions.createBranch} onClose={() => setNaming(false)} />}
    </>
  )
}

function OtherBranches({ status, actions }: { status: GitStatus; actions: GitActions }): ReactNode {
  const readThread = useApp(({ readThread }) => readThread)
  // A status without a workspace gives null, which goes to the worktree lookup and to the branch
  // filter alike, so both work from the same folder.
  const folder = status.workspace ?? null
  const { worktrees } = useWorktrees(readThread, folder)
  // The branch one is on is no use as a target and is dropped: with main and dev to choose from
  // while on main, only dev is left. With a detached head no branch is checked out, so none is
  // dropped and one can go back to any of them.
  const others = switchableBranches(status, worktrees, folder).filter(
    (name) => status.detached || name !== status.branch,
  )
  return (
    <>
      {others.map((branch) => (
        <MenuItem
          key={branch}
          label={translate('review.git.switch_to', { branch })}
          onClick={() => actions.switchBranch(branch)}
        />
      ))}
      {others.length > 0 && <MenuDivider />}
    </>
  )
}

interface NewBranchProps {
  create: GitActions['createBranch']
  onClose(): void
}

function NewBranch({ create, onClose }: NewBranchProps): ReactNode {
  const busy = useGitWork(({ busy }) => busy)
  // This message is shared with other git work, so it may be about something done before the
  // dialog was opened.
  const said = useGitWork(({ said }) => said)
  const [name, setName] = useState('')
  // Stays set after the first try. It keeps an earlier problem from the shared store from
  // appearing under a field that nobody has submitted yet.
  const [isTried, setTried] = useState(false)
  // The Create button stands outside the form, so it reaches it through this ref. requestSubmit
  // fires the submit event, and thus the button and the Enter key both end in `submit`.
  const form = useRef<HTMLFormElement>(null)
  const field = useRef<HTMLInputElement>(null)

  async function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    // Enter in the field does not pass through the disabled button, so the same conditions are
    // checked again here. A name of spaces alone counts as none.
    if (!name.trim() || busy) return
    setTried(true)
    // The name goes out without outer spaces, so " fix " is created as "fix". The dialog closes
    // only on success; otherwise it stays open with what was typed, ready to be corrected.
    if (await create(name.trim())) onClose()
  }

  // Only a message with the tone of a problem becomes the field's error; other news from the store
  // is not shown here.
  const problem = isTried && said?.tone === 'problem' ? said.text : undefined
  return (
    <ModalDialog
      open
      onOpenChange={(open) => !open && onClose()}
      title={translate('review.git.new_branch')}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        <>
          <Button onClick={onClose}>{translate('action.cancel')}</Button>
          <Button
            variant="primary"
            loading={busy === 'create'}
            disabled={!name.trim() || busy !== null}
            focusableWhenDisabled
            onClick={() => form.current?.requestSubmit()}
          >
            {translate('review.git.create')}
          </Button>
        </>
      }
    >
      <form ref={form} onSubmit={submit}>
        <TextField
          ref={field}
          mono
          label={translate('review.git.new_branch_name')}
          maxLength={200}
          spellCheck={false}
          value={name}
          error={problem}
          onValueChange={setName}
        />
      </form>
    </ModalDialog>
  )
}
