/*
 * Asks before an environment is deleted and stays open until that has worked. A press runs
 * deleteEnvironment; null means done, so a toast is shown and the dialog closes, while a problem
 * appears in the dialog. If the problem needs a sign-in, that button takes the place of the delete
 * button. Busy state is shared by both ways.
 */
import { type ReactNode, useId, useRef, useState } from 'react'
import type { EnvironmentRowState } from '#renderer/foundation/cloud/board.ts'
import { signInAgain } from '#renderer/foundation/accountPrivacy.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useOwnToasts } from '#renderer/places/environments/useOwnToasts.ts'
import { deleteEnvironment, type DeleteProblem } from './levers.ts'

interface Props {
  row: EnvironmentRowState
  /** The one that becomes the default in its place. */
  next: EnvironmentRowState | null
  onClose(): void
}

export function DeleteEnvironmentDialog({ row, next, onClose }: Props): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const tell = useOwnToasts()
  // Gets the first focus, so that a hasty Enter cancels instead of deleting.
  const cancel = useRef<HTMLButtonElement>(null)
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<DeleteProblem>(null)
  const problemId = useId()
  const { id, name } = row.env

  async function remove() {
    // Without a signed-in person nothing is sent and nothing changes.
    if (!person) return
    setBusy(true)
    // Takes the old alert away first, so the same problem coming again is a new alert and not an
    // unchanged one.
    setProblem(null)
    const problem = await deleteEnvironment(api, person, row, next)
    setBusy(false)
    setProblem(problem)
    // Leaves the dialog open with the problem in it, ready for another try.
    if (problem) return
    tell({ title: translateLive('env.deleted', { name }) })
    onClose()
  }
  async function signIn() {
    setBusy(true)
    // The answer of signInAgain becomes the busy state: true keeps the buttons locked, false frees
    // them.
    setBusy(await signInAgain(api))
  }

  // Shared by the two main buttons. The description is set only along with the alert, as its id
  // would otherwise point at nothing.
  const main = {
    loading: isBusy,
    'aria-describedby': problem ? problemId : undefined,
  }
  // While busy, requests to close are ignored and Cancel is disabled, so the result still finds
  // the dialog open.
  return (
    <ModalDialog
      open
      onOpenChange={() => isBusy || onClose()}
      title={translate('env.delete_title', { name })}
      description={translate('env.delete_line')}
      closeLabel={translate('action.close')}
      initialFocus={cancel}
      actions={
        <>
          <Button ref={cancel} variant="ghost" disabled={isBusy} onClick={onClose} data-delete-cancel="">
            {translate('action.cancel')}
          </Button>
          {problem?.needsSignIn ? (
            <Button {...main} variant="primary" onClick={() => void signIn()} data-delete-reauth="">
              {translate('account.sign_in_again')}
            </Button>
          ) : (
            <Button {...main} variant="danger" onClick={() => void remove()} data-delete-go={id}>
              {translate('env.delete_go')}
            </Button>
          )}
        </>
      }
    >
      {problem && (
        <div id={problemId} role="alert" data-delete-problem="">
          <Notice tone="error" announce={false}>
            {problem.words}
          </Notice>
        </div>
      )}
    </ModalDialog>
  )
}
