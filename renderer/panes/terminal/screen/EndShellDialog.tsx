/*
 * Asks whether a running shell may be ended. The owner holds the open state: cancelling and
 * closing go through one callback, confirming through another.
 */
import { type ReactNode, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { DialogClose } from '#renderer/kit/dialog/dialogParts.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'

interface EndShellDialogProps {
  open: boolean
  onOpenChange(open: boolean): void
  /**
   * Confirming doesn't report a change of the open state from here, so the owner must close the
   * dialog as part of it. The pane does so at the start of its close.
   */
  onConfirm(): void
}

/** What runs in a terminal ends with it. */
export function EndShellDialog({ open, onOpenChange, onConfirm }: EndShellDialogProps): ReactNode {
  // Given to the dialog as its first focus, so that a key pressed in haste lands on the harmless
  // answer.
  const cancel = useRef<HTMLButtonElement>(null)
  return (
    <ModalDialog
      open={open}
      onOpenChange={onOpenChange}
      title={translate('terminal.end_title')}
      description={translate('terminal.end_body')}
      closeLabel={translate('action.cancel')}
      initialFocus={cancel}
      actions={
        <>
          <DialogClose
            render={
              <Button ref={cancel} variant="ghost">
                {translate('action.cancel')}
              </Button>
            }
          />
          <Button variant="danger" onClick={onConfirm}>
            {translate('terminal.end_confirm')}
          </Button>
        </>
      }
    />
  )
}
