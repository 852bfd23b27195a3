/*
 * Asks whether full access is really wanted and hands the answer to the caller as one boolean. It
 * keeps no state of its own: the caller sets `open` and must close it after an answer. Closing it
 * by any way other than the two buttons also answers false.
 */
import { useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'

/** Full access is never turned on in passing: the key that is pressed next declines it. */
export function FullAccessDialog({ open, onAnswer }: { open: boolean; onAnswer(isWanted: boolean): void }) {
  // Points at Cancel for `initialFocus`; it must stay on the button that answers false.
  const cancel = useRef<HTMLButtonElement>(null)
  return (
    <ModalDialog
      open={open}
      onOpenChange={(next) => next || onAnswer(false)}
      title={translate('permission.full_access.confirm.title')}
      description={translate('permission.full_access.confirm.body')}
      closeLabel={translate('action.close')}
      initialFocus={cancel}
      actions={
        <>
          <Button ref={cancel} data-confirm-cancel="" onClick={() => onAnswer(false)}>
            {translate('action.cancel')}
          </Button>
          <Button variant="primary" data-full-access-confirm="" onClick={() => onAnswer(true)}>
            {translate('permission.full_access.confirm.enable')}
          </Button>
        </>
      }
    />
  )
}
