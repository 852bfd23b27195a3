/** All places where a session can run, and one of them to read or to change. */
import { type ReactNode, useEffect, useId, useRef } from 'react'
import { useEnvironmentsBoard } from '#renderer/foundation/cloud/board.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import dialog from '#renderer/kit/dialog/dialog.module.css'
import { Dialog, DialogBackdrop, DialogContent, DialogTitle } from '#renderer/kit/dialog/dialogParts.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { EnvironmentEditor } from '#renderer/places/environments/editor/EnvironmentEditor.tsx'
import { type EnvironmentsSelection, useEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import { discardAndGo, forgetMoves, keepEditing, requestMove, useAskedMove } from './moves.ts'
import { Rail, useRailItems } from './Rail.tsx'
import styles from './sheet.module.css'
import { ThisComputerPane } from './ThisComputerPane.tsx'

/**
 * The close button and a dismiss attempt both come through here. With unsaved changes in the
 * editor, requestMove raises the question and the sheet stays open.
 */
const close = () => requestMove({ to: null })

/**
 * The dialog itself can't be dismissed, so the sheet goes away only once a move to null has been
 * carried out.
 */
export function EnvironmentsSheet(): ReactNode {
  useLocale()
  const frame = useRef<HTMLDivElement>(null)
  const titleId = useId()
  const isNew = useEnvironmentsSheet().selected === 'new'
  // For a new environment the focus begins in its name field, otherwise on the current row of the
  // rail. If neither is in the frame yet, initialFocus gets null.
  const first = isNew ? '[data-environment-name]' : '[aria-current]'
  return (
    <Dialog open dismissible={false} onDismissAttempt={close}>
      <DialogBackdrop className={dialog.backdrop} />
      <DialogContent
        ref={frame}
        className={joinClasses('water', styles.sheet)}
        aria-labelledby={titleId}
        initialFocus={() => frame.current?.querySelector<HTMLElement>(first) ?? null}
        finalFocus="none"
        data-environments=""
      >
        <header className={styles.head}>
          <DialogTitle id={titleId}>{translate('environments.title')}</DialogTitle>
          <p className="cut">{translate('environments.subtitle')}</p>
          <IconButton label={translate('action.close')} icon={<CloseIcon />} onClick={close} />
        </header>
        <Places />
      </DialogContent>
    </Dialog>
  )
}

/**
 * Decides what the rail marks and what the pane shows. The stored selection is only a wish: it is
 * checked here against what exists now. The effect returns forgetMoves as its cleanup, so the
 * registered editor and an open question are dropped when the person changes and when the sheet
 * unmounts.
 */
function Places() {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const { selected } = useEnvironmentsSheet()
  const { signedIn, gate, rows } = useEnvironmentsBoard()
  const items = useRailItems()
  const asked = useAskedMove()
  // The question opens with the focus on the answer that loses nothing.
  const keep = useRef<HTMLButtonElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: nobody is asked about another person's changes
  useEffect(() => forgetMoves, [person])

  // Only a gate that says 'closed' rules out making one. A gate that isn't known yet doesn't.
  const canMake = signedIn && gate !== 'closed'
  const isThere = selected === 'new' ? canMake : items.some(({ id }) => id === selected)
  // What isn't there may come, or come back.
  const isAwaited = selected.startsWith('cloud:') && signedIn && gate !== 'closed'
  // Example: 'cloud:7' is selected, the person is signed in and the rows haven't come. It isn't
  // among the items but is awaited, so it stays current and the pane says that it is unavailable.
  // Signed out, the first item takes its place, such as 'this-mac'. Without items it is 'new'
  // where one can be made, else null.
  const current: EnvironmentsSelection | null =
    isThere || isAwaited ? selected : (items[0]?.id ?? (canMake ? 'new' : null))
  // The focus counts as lost when it is on the body, on the sheet's own frame, or nowhere. A
  // person who is in a field or on a button keeps it.
  const isFocusLost = () => document.activeElement?.matches('body, [data-environments]') ?? true
  // biome-ignore lint/correctness/useExhaustiveDependencies: what had the focus goes with the other one
  useEffect(() => {
    // An effect runs after the rows are drawn, so aria-current is already on the new row when it
    // is looked up.
    if (isFocusLost()) document.querySelector<HTMLElement>('[data-environments] [aria-current]')?.focus()
  }, [current])

  // Stays null for 'this-mac', for 'new' and for a cloud environment whose row isn't there.
  const environment = rows?.find(({ env }) => `cloud:${env.id}` === current)?.env ?? null

  function pane() {
    if (current === 'this-mac') return <ThisComputerPane />
    // The key holds person and selection, so a change of either mounts a new editor and no typed
    // value is carried over. A new environment is edited with null.
    if (current === 'new' || environment)
      return <EnvironmentEditor key={`${person} ${current}`} environment={environment} />
    // Reached when nothing can be selected, or when the current cloud environment has no row.
    return (
      <p role="status" className={styles.unavailable} data-environment-unavailable="">
        {translate(signedIn ? 'environments.status_unavailable' : 'settings.cloud.signed_out')}
      </p>
    )
  }
  // Closing the question in any other way than by its buttons counts as keeping on with the edit,
  // since onOpenChange is keepEditing.
  return (
    <>
      <Rail items={items} current={current} />
      <main className={styles.pane}>{pane()}</main>
      {asked && (
        <ModalDialog
          open
          onOpenChange={keepEditing}
          title={translate('crew.unsaved')}
          closeLabel={translate('action.close')}
          initialFocus={keep}
          actions={
            <>
              <Button variant="danger" onClick={discardAndGo} data-environment-discard="">
                {translate('customize.profile.discard')}
              </Button>
              <Button ref={keep} onClick={keepEditing} data-environment-keep-editing="">
                {translate('customize.profile.keep_editing')}
              </Button>
            </>
          }
        />
      )}
    </>
  )
}
