/*
 * Asks before a connector is removed, and leaves the removal itself to its caller. Every way of
 * closing ends in `onClose`, and the caller holds whether it is open.
 */
import { type ReactNode, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'

interface RemoveConnectorDialogProps {
  open: boolean
  name: string
  onClose(): void
  onRemove(): void
}

export function RemoveConnectorDialog({ open, name, onClose, onRemove }: RemoveConnectorDialogProps): ReactNode {
  // Gets the first focus, so that a hasty Enter cancels instead of removing.
  const cancel = useRef<HTMLButtonElement>(null)
  return (
    <ModalDialog
      open={open}
      onOpenChange={(isOpen) => isOpen || onClose()}
      title={translate('connectors.remove_title', { name })}
      description={translate('connectors.remove_line')}
      closeLabel={translate('action.cancel')}
      initialFocus={cancel}
      actions={
        <>
          <Button ref={cancel} variant="ghost" onClick={onClose}>
            {translate('action.cancel')}
          </Button>
          <Button variant="danger" onClick={onRemove}>
            {translate('connectors.remove_button')}
          </Button>
        </>
      }
    />
  )
}
