/*
 * Asks before a routine is deleted and tells the outcome in a toast. The stage goes from 'asking'
 * to 'at work' on confirmation, and on to 'deleted' when `deleteAutomation` gives null. Success
 * first closes the dialog through `open` and clears the shared ask once closing is complete, while
 * a failure clears the ask at once.
 */
import { type ReactNode, useRef, useState } from 'react'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { deleteAutomation } from '#renderer/foundation/schedule/client.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { setRoutinesAsk } from '#renderer/shell/stores/routines.ts'

/**
 * Looked up when called, not at load, and null if the page shows no such title.
 */
const title = () => document.querySelector<HTMLElement>('[data-routines-title]')

export function DeleteRoutineDialog({ id, name }: { id: string; name: string }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const isHere = useIsHere()
  const cancel = useRef<HTMLButtonElement>(null)
  // The button shows as loading in both later stages, so it doesn't come back to life while the
  // dialog closes.
  const [stage, setStage] = useState<'asking' | 'at work' | 'deleted'>('asking')

  async function remove() {
    setStage('at work')
    const problem = await deleteAutomation(api, id)
    // The ask stays for now: clearing it here would unmount the dialog before it has closed and
    // moved the focus to the title.
    if (problem === null) setStage('deleted')
    else if (isHere()) setRoutinesAsk(null)
    // Added whether or not the dialog is still there. An empty `problem` is a failure too and gets
    // the general words.
    toasts.add({
      title: problem === null ? translateLive('actions.deleted') : problem || translateLive('actions.not_done'),
    })
  }

  return (
    <ModalDialog
      open={stage !== 'deleted'}
      onOpenChange={(open) => open || setRoutinesAsk(null)}
      onOpenChangeComplete={(open) => open || !isHere() || setRoutinesAsk(null)}
      title={translate('actions.delete_title', { title: name })}
      description={translate('routines.delete_line')}
      closeLabel={translate('action.close')}
      initialFocus={cancel}
      // Its row is gone, or about to go.
      finalFocus={stage === 'deleted' ? title : null}
      actions={
        <>
          <Button variant="danger" loading={stage !== 'asking'} data-delete-confirm="" onClick={() => void remove()}>
            {translate('actions.delete_button')}
          </Button>
          <Button ref={cancel} data-delete-cancel="" onClick={() => setRoutinesAsk(null)}>
            {translate('action.cancel')}
          </Button>
        </>
      }
    />
  )
}
